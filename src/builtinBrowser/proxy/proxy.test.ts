import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import type { Session } from 'electron';
import {
  createWebviewProxyConfigurator,
  preconfigureWebviewPartitionProxies,
} from './sessionProxy.ts';
import {
  findTessmarkPacFile,
  loadTessmarkPacDataUri,
  wrapTessmarkPacScript,
} from './tessmarkPac.ts';

const RELEASED = 'tmkpacrelajfbdhgoiennclkmhpbfdja';
const DEVELOPMENT = 'tmkpacdevjcgaloiefhnbkdmpoaechgl';

test('a proxy script loses only the routes that ask for a login', () => {
  const outside = 'eu.external-users.proxy.test:443';
  const cases: [answer: unknown, expected: unknown][] = [
    [`PROXY ${outside}; PROXY corp.test:80;DIRECT`, 'PROXY corp.test:80; DIRECT'],
    [`https ${outside}`, 'DIRECT'],
    [`DIRECT;proxy\t${outside} ;; SOCKS ${outside}`, `DIRECT; SOCKS ${outside}`],
    ['PROXY  corp.test:80 ;DIRECT', 'PROXY  corp.test:80 ;DIRECT'],
    [null, null],
  ];
  for (const [answer, expected] of cases) {
    const script = `function FindProxyForURL(url, host) { return ${JSON.stringify(answer)} } // end`;
    const result = runInNewContext(`${wrapTessmarkPacScript(script)}; FindProxyForURL('u', 'h')`);
    assert.equal(result, expected);
  }
  runInNewContext(wrapTessmarkPacScript('var other = 1'));
});

test('the script comes from the first channel, profile and extension that has one, the newest', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'pac-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const add = (place: string, content = 'x') => {
    const file = join(root, place, 'tessmark.pac');
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  };
  const find = () => findTessmarkPacFile([join(root, 'stable'), join(root, 'beta')]);
  assert.equal(find(), undefined);
  // Each one beats all before it.
  const places = [
    `beta/Default/Extensions/${RELEASED}/9`,
    `stable/Profile 10/Extensions/${RELEASED}/9`,
    `stable/Profile 2/Extensions/${DEVELOPMENT}/9`,
    `stable/Profile 2/Extensions/${RELEASED}/1.9.0_0`,
    `stable/Profile 2/Extensions/${RELEASED}/1.10.0_0`,
    `stable/Default/Extensions/${DEVELOPMENT}/1`,
  ];
  for (const place of places) {
    const file = add(place);
    assert.equal(find(), file);
  }
  const newest = find();
  add(`stable/Default/Extensions/${RELEASED}/1`, '');
  add(`stable/Guest Profile/Extensions/${RELEASED}/1`);
  assert.equal(find(), newest, 'an empty file and a foreign folder are passed over');
  add(`stable/Default/Extensions/${RELEASED}/2`, ' \n');
  assert.equal(loadTessmarkPacDataUri([join(root, 'stable')]), undefined);
});

/** A session that notes what is asked of it. */
function fakeSession(setProxy: () => Promise<void> = async () => {}) {
  const calls: unknown[] = [];
  const hooks: (Parameters<Session['webRequest']['onBeforeRequest']>[0] | null)[] = [];
  const session = {
    setProxy: (config: unknown) => {
      calls.push(config);
      return setProxy();
    },
    webRequest: { onBeforeRequest: (hook: never) => hooks.push(hook) },
  };
  return { session: session as unknown as Session, calls, hooks };
}

test('a session gets the script once, and its requests wait for it', async () => {
  let searches = 0;
  const resolve = () => {
    searches++;
    return 'data:pac';
  };
  const configure = createWebviewProxyConfigurator(resolve);
  const gate = Promise.withResolvers<void>();
  const { session, calls, hooks } = fakeSession(() => gate.promise);
  const setup = configure(session);
  assert.equal(configure(session), setup);
  assert.deepEqual(calls, [{ mode: 'pac_script', pacScript: 'data:pac' }]);
  let passed = false;
  hooks[0]?.({} as never, () => {
    passed = true;
  });
  await new Promise(setImmediate);
  assert.equal(passed, false);
  gate.resolve();
  await setup;
  await new Promise(setImmediate);
  assert.equal(passed, true);
  assert.equal(hooks.at(-1), null);
  await configure(fakeSession().session);
  assert.equal(searches, 1);
});

test('a failure lets the requests go and is tried again; no script holds nothing', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  t.mock.method(console, 'info', () => {});
  const failing = fakeSession(() => Promise.reject(new Error('no')));
  const configure = createWebviewProxyConfigurator(() => 'data:pac');
  await configure(failing.session);
  await configure(failing.session);
  assert.equal(failing.calls.length, 2);
  assert.equal(warn.mock.callCount(), 2);
  await new Promise(setImmediate);
  assert.equal(failing.hooks.at(-1), null);

  const { session, calls, hooks } = fakeSession();
  const withoutScript = createWebviewProxyConfigurator(() => undefined);
  await withoutScript(session);
  const withDefault = createWebviewProxyConfigurator(() => 'data:pac', { defaultSession: session });
  await withDefault(session);
  assert.deepEqual([calls, hooks], [[], []]);
});

test('the start sets up every partition of tabs on the disk, and the anonymous one', async (t) => {
  const userDataPath = mkdtempSync(join(tmpdir(), 'partitions-'));
  t.after(() => rmSync(userDataPath, { recursive: true, force: true }));
  for (const name of ['hub-browser-anonymous', 'hub-browser-u123', 'other']) {
    mkdirSync(join(userDataPath, 'Partitions', name), { recursive: true });
  }
  const configured: unknown[] = [];
  await preconfigureWebviewPartitionProxies(async (session) => void configured.push(session), {
    fromPartition: (name) => name as unknown as Session,
    userDataPath,
  });
  assert.deepEqual(configured.sort(), [
    'persist:hub-browser-anonymous',
    'persist:hub-browser-u123',
  ]);
});
