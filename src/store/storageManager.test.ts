/*
 * Checks the store on real files in a temporary folder: which items it returns, what reaches the
 * disk, and what remains after refusals, kills and a full disk. Tests make a store for
 * `storagePath`, update it, and compare the file through `stored` and its neighbours through
 * `filesBeside`. To delay, record or refuse a step, they replace functions on the default export
 * of `fs`. The hooks renew the folder for each test, but the console stays silent throughout.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, mock, test } from 'node:test';
import timers, { setTimeout as wait } from 'node:timers/promises';
import { type Changes, StorageFullError, StorageManager } from './storageManager.ts';

let dir: string;
let storagePath: string;

mock.method(console, 'log', () => {});
mock.method(console, 'error', () => {});

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'store-'));
  // The `profile` folder doesn't exist yet, so the first save in a test may have to create it.
  storagePath = join(dir, 'profile', 'app_storage.json');
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const write = async (text: string) => {
  await fs.mkdir(join(dir, 'profile'), { recursive: true });
  writeFileSync(storagePath, text);
};
const stored = () => JSON.parse(readFileSync(storagePath, 'utf8'));
const filesBeside = (pattern: RegExp) =>
  readdirSync(join(dir, 'profile')).filter((name) => pattern.test(name));

test('a new store has its defaults, which are never written to the file', async () => {
  const store = new StorageManager({ storagePath, defaults: { awake: false, theme: 'dark' } });
  // Defaults come back as text, so false reads "false". The items are copied because a strict
  // comparison also compares prototypes, and the store's items don't inherit from `Object`.
  assert.deepEqual({ ...(await store.getItems()) }, { awake: 'false', theme: 'dark' });
  assert.equal(existsSync(storagePath), false);

  await store.updateItems({ theme: 'light', zoomLevel: '1' });
  assert.deepEqual({ ...store.getItemsSync() }, { theme: 'light', zoomLevel: '1', awake: 'false' });
  assert.equal(readFileSync(storagePath, 'utf8'), '{\n  "theme": "light",\n  "zoomLevel": "1"\n}');
});

test('temporary files of killed runs are removed, unless the store is damaged', async () => {
  // The two numbers are a process id and a counter. The other names must survive any cleanup: one
  // is a backup, the other a temporary file of a different store.
  const copies = ['7.1.tmp', '12.30.tmp'].map((end) => `app_storage.json.${end}`);
  const others = ['app_storage.json.corrupt-1.bak', 'app_storage.ssh-1.json.7.1.tmp'];
  // While the store itself is cut off or empty, a copy may hold the only complete items, so all of
  // them stay.
  for (const [text, kept] of [
    ['{"half', [...copies, ...others]],
    ['', [...copies, ...others]],
    ['{"whole":"1"}', others],
  ] as const) {
    await write(text);
    for (const name of [...copies, ...others]) writeFileSync(join(dir, 'profile', name), '{}');
    await new StorageManager({ storagePath }).removeLeftovers();
    assert.deepEqual(filesBeside(/tmp|bak/), [...kept].sort());
  }
});

test('temporary files of killed runs are removed while the next run saves', async (t) => {
  await write('{}');
  // Process ids are reused, so a killed run may have left a file with this process's id.
  const own = `app_storage.json.${process.pid}.1.tmp`;
  writeFileSync(join(dir, 'profile', own), '{}');
  const { rename } = fs;
  t.mock.method(fs, 'rename', async (from: string, to: string) => {
    // The delay keeps the save's own temporary file in place while the cleanup runs. If the
    // cleanup took it, the rename would fail, and the update with it.
    await wait(50);
    return rename(from, to);
  });
  const store = new StorageManager({ storagePath });
  await Promise.all([store.removeLeftovers(), store.updateItems({ a: '1' })]);
  assert.deepEqual(stored(), { a: '1' });
  assert.deepEqual(filesBeside(/tmp$/), []);
});

test('the new file is flushed to the disk before it replaces the store', async (t) => {
  await write('{}');
  // Opened only to reach the prototype that all file handles share, since `fs` doesn't export the
  // class.
  const handle = await fs.open(storagePath);
  const steps: string[] = [];
  const { rename } = fs;
  t.mock.method(Object.getPrototypeOf(handle), 'sync', async () => void steps.push('flushed'));
  t.mock.method(fs, 'rename', (from: string, to: string) => {
    steps.push('replaced');
    return rename(from, to);
  });
  await handle.close();
  const store = new StorageManager({ storagePath });
  await Promise.all(['1', '2'].map((a) => store.updateItems({ a })));
  // Two updates made at once are saved one after the other, each with its own flush. A rename
  // before the flush could leave an incomplete file after a power failure.
  assert.deepEqual(steps, ['flushed', 'replaced', 'flushed', 'replaced']);
});

test('failed saves leave no temporary files', async (t) => {
  await write('{"old":"1"}');
  const refusal = Object.assign(new Error('held'), { code: 'EACCES' });
  const { writeFile } = fs;
  t.mock.method(fs, 'rename', () => Promise.reject(refusal));
  // Refuses direct writing to the store too, so that neither way of saving works. Temporary files
  // can still be written, and must be gone afterwards.
  t.mock.method(fs, 'writeFile', (path: string, text: string) =>
    path === storagePath ? Promise.reject(refusal) : writeFile(path, text),
  );
  const store = new StorageManager({ storagePath });
  for (let i = 0; i < 3; i++) await assert.rejects(store.updateItems({ a: '1' }), refusal);
  assert.deepEqual(stored(), { old: '1' });
  assert.deepEqual(filesBeside(/tmp$/), []);
});

test('any text can be a key', async () => {
  const store = new StorageManager({ storagePath });
  // `JSON.parse` makes `__proto__` a key like any other, whereas an object literal would set the
  // prototype.
  await store.updateItems(JSON.parse('{"__proto__": "a", "constructor": "b", "toString": "c"}'));
  await store.updateItems(JSON.parse('{"toString": null}'));
  assert.deepEqual(Object.entries(await store.getItems()), [
    ['__proto__', 'a'],
    ['constructor', 'b'],
  ]);
  // After the deletion, an ordinary object would still show the `toString` it inherits.
  assert.equal(store.getItemsSync().toString, undefined);
});

// Each row has the file's text, the items that survive, and whether a backup is expected. Valid
// JSON that isn't an object counts as damaged, but a file of blanks counts as empty.
for (const [what, text, kept, corrupt] of [
  ['blanks', ' \n\t', {}, false],
  ['an object after a byte-order mark', '\uFEFF{"old":"1"}', { old: '1' }, false],
  ['null', 'null', {}, true],
  ['a list', '["old"]', {}, true],
  ['half an object', '{"old":"1', {}, true],
] as const) {
  test(`a file with ${what} is read, and backed up if it is damaged`, async () => {
    await write(text);
    const store = new StorageManager({ storagePath, defaults: { d: true } });
    assert.deepEqual({ ...(await store.getItems()) }, { ...kept, d: 'true' });
    assert.deepEqual({ ...store.getItemsSync() }, { ...kept, d: 'true' });
    // Reading alone makes no backup. It is made by the first update, which overwrites the damaged
    // text.
    assert.deepEqual(filesBeside(/bak$/), []);

    await store.updateItems({ fresh: '2' });
    assert.deepEqual(stored(), { ...kept, fresh: '2' });
    const backups = filesBeside(/^app_storage\.json\.corrupt-\d+\.bak$/);
    assert.deepEqual(
      backups.map((name) => readFileSync(join(dir, 'profile', name), 'utf8')),
      corrupt ? [text] : [],
    );
  });
}

test("a file that can't be read fails updates, and stays as it is", async () => {
  // A folder in place of the file makes reading fail even for an administrator, whom missing
  // permissions wouldn't stop.
  await fs.mkdir(storagePath, { recursive: true });
  const store = new StorageManager({ storagePath, defaults: { d: true } });
  assert.deepEqual({ ...(await store.getItems()) }, { d: 'true' });
  assert.deepEqual({ ...store.getItemsSync() }, { d: 'true' });
  // Reads fall back on the defaults, but an update must fail: saving would replace items that
  // couldn't be read.
  await assert.rejects(store.updateItems({ a: '1' }), { code: 'EISDIR' });
  assert.deepEqual(readdirSync(storagePath), []);
});

test("an update is saved, then told to pages, listeners and caller in this order, and their errors don't fail it", async () => {
  const heard: string[] = [];
  const hear = (who: string) => (changes: Changes) => {
    // Records the file's content at the time of the call, which proves that the save came first.
    heard.push(`${who} ${JSON.stringify(changes)} ${JSON.stringify(stored())}`);
    throw new Error(who);
  };
  const store = new StorageManager({ storagePath, publish: hear('pages') });
  store.onDidChange(hear('first'));
  const second = store.onDidChange(hear('second'));
  await store.updateItems({ gone: null, a: '1' }).then(() => heard.push('caller'));
  // The deletion of `gone` is announced although the store never had it.
  const told = '{"gone":null,"a":"1"} {"a":"1"}';
  assert.deepEqual(heard, [`pages ${told}`, `first ${told}`, `second ${told}`, 'caller']);

  second.dispose();
  heard.length = 0;
  await store.updateItems({ a: '1' });
  assert.equal(heard.length, 2, 'an update that changes nothing is announced too');
});

test('items can be deleted from a full store, and later updates go on', async () => {
  const announced: Changes[] = [];
  const store = new StorageManager({
    storagePath,
    maxBytes: 100,
    publish: (changes) => announced.push(changes),
  });
  // The letter takes two bytes in UTF-8, so `a` needs 60 of the 100 bytes.
  await store.updateItems({ a: 'é'.repeat(30), b: '2' });
  // The new `c` takes 100 bytes by itself and can't fit. The first update is rejected but still
  // deletes `b`, the second changes nothing, and the third goes through.
  const outcomes = await Promise.allSettled([
    store.updateItems({ c: 'é'.repeat(50), b: null }),
    store.updateItems({ c: 'é'.repeat(50) }),
    store.updateItems({ d: '4' }),
  ]);
  assert.deepEqual(
    outcomes.map((outcome) => outcome.status === 'rejected' && outcome.reason),
    [new StorageFullError(), new StorageFullError(), false],
  );
  // The first entry is the update that filled the store. Of the rejected updates, only the
  // deletion that took effect is announced.
  assert.deepEqual(announced.slice(1), [{ b: null }, { d: '4' }]);
  assert.deepEqual(Object.keys(stored()), ['a', 'd']);

  // Changes the file behind the store's back. Deleting `b` must work although the 200 bytes of `a`
  // still exceed the limit, and `d` is gone because the update starts from the file.
  await write(JSON.stringify({ a: 'x'.repeat(200), b: 'x'.repeat(200) }));
  await store.updateItems({ b: null });
  assert.deepEqual(Object.keys(stored()), ['a']);
});

test('a file that another program keeps open is overwritten, after fewer retries each time', async (t) => {
  const waits: unknown[] = [];
  t.mock.method(timers, 'setTimeout', async (ms: number) => void waits.push(ms));
  // Passes the mock on to code that imports `setTimeout` by name. It is synced again after the
  // restore, or later tests would get the mock.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const rename = t.mock.method(fs, 'rename');
  const refuse = (tries: number) => {
    // The mock counts calls from the beginning of the test, so the refusals must start at the
    // present count.
    const first = rename.mock.callCount();
    for (let i = 0; i < tries; i++) {
      rename.mock.mockImplementationOnce(
        () => Promise.reject(Object.assign(new Error('held'), { code: 'EBUSY' })),
        first + i,
      );
    }
  };
  const store = new StorageManager({ storagePath });
  // Five refusals use up all tries, with four waits between them, and the file is then overwritten
  // directly. The next save therefore tries only once. A rename that succeeds brings the retries
  // back, so two refusals then cost waits of 50 and 100 ms.
  for (const [refusals, expectedWaits] of [
    [5, [50, 100, 150, 200]],
    [1, []],
    [0, []],
    [2, [50, 100]],
  ] as const) {
    waits.length = 0;
    refuse(refusals);
    const value = `${refusals} refusals`;
    await store.updateItems({ value });
    assert.deepEqual(stored(), { value });
    assert.deepEqual(waits, expectedWaits, value);
  }
  assert.deepEqual(filesBeside(/tmp$/), []);
});

test('if the process is killed, the file is complete and has every confirmed update', async (t) => {
  // With `-e` there is no script path in the arguments, so `argv[1]` is the store's path. A key is
  // printed only after its update is confirmed.
  const script = `
    const { StorageManager } = await import(${JSON.stringify(import.meta.resolve('./storageManager.ts'))});
    const store = new StorageManager({ storagePath: process.argv[1] });
    for (let i = 0; ; i++) {
      await store.updateItems({ ['key' + i]: 'x'.repeat(2000) });
      console.log('key' + i);
    }`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script, storagePath], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  t.after(() => child.kill('SIGKILL'));
  // Listens before the output is read, since the exit could otherwise come unnoticed.
  const exited = once(child, 'exit');
  const answered: string[] = [];
  for await (const key of createInterface(child.stdout)) {
    // Lines already in the pipe are still read after the kill, so more than 60 keys may arrive.
    if (answered.push(key) === 60) child.kill('SIGKILL');
  }
  await exited;
  assert.ok(answered.length >= 60, `${answered.length} answered`);
  // The file may hold one key more than was printed, if the kill came between save and output. A
  // file cut off in the middle would fail to parse here.
  const keys = new Set(Object.keys(stored()));
  assert.deepEqual(
    answered.filter((key) => !keys.has(key)),
    [],
  );
});

test('a full disk fails the update, and the old file stays complete', async (t) => {
  const disk = join(dir, 'profile');
  await fs.mkdir(disk);
  try {
    // The old file of 30,000 bytes fits on the 64 KiB disk, but not together with a new one of
    // about 50,000.
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', disk], { stdio: 'ignore' });
  } catch {
    return t.skip('mounting is not allowed here');
  }
  try {
    const store = new StorageManager({ storagePath });
    await store.updateItems({ old: 'x'.repeat(30_000) });
    const announced = t.mock.fn();
    store.onDidChange(announced);
    await assert.rejects(store.updateItems({ more: 'x'.repeat(20_000) }), { code: 'ENOSPC' });
    // The unfinished temporary file must be gone, or it would go on filling the disk.
    assert.deepEqual(readdirSync(disk), ['app_storage.json']);
    assert.deepEqual(stored(), { old: 'x'.repeat(30_000) });
    assert.equal(announced.mock.callCount(), 0);
    await store.updateItems({ old: null, more: '1' });
    assert.deepEqual(stored(), { more: '1' });
  } finally {
    // The hook can't remove the folder while a disk is mounted in it.
    execFileSync('umount', [disk]);
  }
});
