import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { type Session, session, WebContentsView } from 'electron';
import { startShell } from '../../../test/shell.ts';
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

test('only the proxies that ask for a login are removed from the proxy script’s answers', () => {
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

test('the first browser channel, profile and extension with a proxy script count, and the newest version', (t) => {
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
  // Each file takes precedence over all before it.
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

test('a session gets the proxy script once, and its requests wait for it', async (t) => {
  const { stop } = await startShell();
  t.after(stop);
  const requests: unknown[] = [];
  const site = createServer(({ url }, response) => {
    requests.push(url);
    response.end();
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  t.after(() => site.close().closeAllConnections());

  const target = session.fromPartition('persist:hub-browser-test');
  const gate = Promise.withResolvers<void>();
  const setProxy = t.mock.method(target, 'setProxy', () => gate.promise);
  const resolvePac = t.mock.fn(() => 'data:pac');
  const configure = createWebviewProxyConfigurator(resolvePac);
  const setup = configure(target);
  assert.equal(configure(target), setup);
  const { webContents } = new WebContentsView({ webPreferences: { session: target } });
  const { port } = site.address() as AddressInfo;
  const loaded = webContents.loadURL(`http://site.test:${port}/page`);
  await once(webContents, 'did-start-navigation');
  const free = new WebContentsView({ webPreferences: { partition: 'free' } }).webContents;
  await free.loadURL(`http://site.test:${port}/free`);
  assert.ok(!requests.includes('/page'));
  gate.resolve();
  await loaded;
  assert.ok(requests.includes('/page'));
  await configure(session.fromPartition('persist:hub-browser-other'));
  assert.equal(resolvePac.mock.callCount(), 1);
  assert.deepEqual(
    setProxy.mock.calls.map((call) => call.arguments),
    [[{ mode: 'pac_script', pacScript: 'data:pac' }]],
  );
});

test('a proxy that can not be set is tried again later, and holds up no requests', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  t.mock.method(console, 'info', () => {});
  const hooks: unknown[] = [];
  const setProxy = t.mock.fn(() => Promise.reject(new Error('no')));
  const webRequest = { onBeforeRequest: (hook: unknown) => hooks.push(hook) };
  const target = { setProxy, webRequest } as unknown as Session;
  await createWebviewProxyConfigurator(() => undefined)(target);
  await createWebviewProxyConfigurator(() => 'data:pac', { defaultSession: target })(target);
  assert.deepEqual([setProxy.mock.callCount(), hooks], [0, []]);

  const configure = createWebviewProxyConfigurator(() => 'data:pac');
  await configure(target);
  await configure(target);
  assert.deepEqual([setProxy.mock.callCount(), warn.mock.callCount()], [2, 2]);
  await new Promise(setImmediate);
  assert.equal(hooks.at(-1), null);
});

test('at the start every session of tabs on the disk gets the proxy, and so does the anonymous one', async (t) => {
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
