/*
 * Checks when the IDE is offered and how an interrupted copy of the data is made up for, with real
 * stores and folders in a scratch home. The tests share that home and run in order, so the folders
 * that one creates are still there for the next. The last test therefore clears the copies before
 * it starts.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import { StorageManager } from '../../store/storageManager.ts';

mock.method(console, 'log', () => {});
mock.method(console, 'error', () => {});

// Set before the import, as the paths depend on the home folder.
const home = mkdtempSync(join(tmpdir(), 'ide-offer-'));
Object.assign(process.env, { HOME: home, USERPROFILE: home });
const { IDE_BACKUP_DATA_DIR, IDE_NEW_DATA_DIR, IDE_OLD_DATA_DIR } = await import('./ideFolders.ts');
const { finishOldData } = await import('./copyOldData.ts');
const { maybeShowIdeInstallWizard, shouldShowIdeInstallWizard } = await import('./offer.ts');

after(() => rmSync(home, { recursive: true, force: true }));

/**
 * Each name has its own storage, so a new name stands for a first start, while the data folders
 * are the same for all.
 */
const store = (name: string) => new StorageManager({ storagePath: join(home, name) });

test('only users of the older product are offered the IDE, at their first start', async () => {
  const stranger = store('stranger');
  assert.equal(await shouldShowIdeInstallWizard(stranger), false);
  mkdirSync(IDE_OLD_DATA_DIR, { recursive: true });
  // The first answer was stored, so old data that appears later changes nothing.
  assert.equal(await shouldShowIdeInstallWizard(stranger), false, 'it has been considered');

  const old = store('old');
  assert.equal(await shouldShowIdeInstallWizard(old), true);
  assert.equal(await shouldShowIdeInstallWizard(old), false);

  mkdirSync(IDE_NEW_DATA_DIR);
  // This store is new too, but the IDE's data folder now exists.
  assert.equal(await shouldShowIdeInstallWizard(store('owner')), false);
});

test('a failing offer does not stop the start-up', async () => {
  // A path below a regular file can't be created, not even by root.
  writeFileSync(join(home, 'file'), '');
  const unwritable = store('file/store');
  await assert.rejects(shouldShowIdeInstallWizard(unwritable));
  assert.equal(await maybeShowIdeInstallWizard(unwritable), false);
});

test('if the application was ended while it copied data, the next start copies all of it, once', async () => {
  const copies = [IDE_NEW_DATA_DIR, IDE_BACKUP_DATA_DIR];
  for (const copy of copies) rmSync(copy, { recursive: true, force: true });
  mkdirSync(IDE_OLD_DATA_DIR, { recursive: true });
  // A `.partial` folder without the finished one marks a copy that was broken off.
  mkdirSync(`${IDE_NEW_DATA_DIR}.partial`);
  await finishOldData();
  assert.deepEqual(copies.map(existsSync), [true, true]);
  rmSync(IDE_BACKUP_DATA_DIR, { recursive: true });
  await finishOldData();
  // The IDE's data is complete now, so the deleted backup is not made again.
  assert.deepEqual(copies.map(existsSync), [true, false]);
});
