/*
 * Runs whole Hub applications and follows what happens when the language server crashes, switches
 * on a flag or gets typed input. Two tests share `crashAndReturn`, which marks a page, crashes the
 * server and waits until a fresh page is signed in; they then compare addresses and ports. What
 * the server saw is read from the Hub's server events, and each test quits its own Hub at the end.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commandServer } from '../standins/languageServer/scriptedServer.ts';
import { getFreeLoopbackPort } from './freePort.ts';
import { Hub, type HubOptions } from './hub.ts';

/**
 * One entry per reported port, in order: index 0 is the first start, index 1 the start after the
 * crash.
 */
const ports = (hub: Hub) =>
  hub.serverEvents().flatMap((event) => (event.event === 'port' ? [event.port] : []));
const mints = (hub: Hub) =>
  hub.serverEvents().filter((event) => event.event === 'request' && event.url === '/auth/mint');

const OVERRIDES = 'tarrow.developer.customFlagOverrides';

async function crashAndReturn(options: HubOptions): Promise<{ hub: Hub; page: number }> {
  const hub = await Hub.start(options);
  const page = await hub.page();
  await hub.evaluate(page, 'void history.pushState(null, "", "/project/7?tab=files#line=3")');
  // A global variable doesn't survive a page load, so its absence later proves that the document
  // is new.
  await hub.evaluate(page, 'void (window.isOld = true)');
  await hub.evaluate(page, `localStorage.setItem('${OVERRIDES}', '{"flag": true}')`);
  // Chromium shows "Leave site?" only for pages that the user has clicked.
  await hub.ask(
    'evaluate',
    page,
    'void (onbeforeunload = (event) => event.preventDefault())',
    true,
  );
  await commandServer(ports(hub)[0] ?? 0, { do: 'crash' });
  await hub.until('the server to return', () => ports(hub).length === 2);
  // Evaluating can fail while the page is being replaced. That counts as "not yet", and the wait
  // goes on.
  await hub.until('the new page', async () => {
    const isNew = 'typeof isOld === "undefined" && document.body.innerText.includes("Signed in")';
    return hub.evaluate(page, isNew).catch(() => false);
  });
  // `pushState` had added an entry, so a length of 1 means that Back can't lead to the old page.
  await hub.until('the way back to close', () => hub.evaluate(page, 'history.length === 1'));
  return { hub, page };
}

test('after a crash of the server the window shows the same address on the new one', async () => {
  const { hub, page } = await crashAndReturn({});
  const { pathname, search, hash, port } = new URL(await hub.evaluate(page, 'location.href'));
  assert.equal(pathname + search + hash, '/project/7?tab=files#line=3');
  assert.equal(Number(port), ports(hub)[1]);
  // The page's local storage was that of the old port.
  const overrides = await hub.evaluate(page, `localStorage.getItem('${OVERRIDES}')`);
  assert.equal(overrides, '{"flag": true}');
  assert.equal(mints(hub).length, 2);
  assert.match(
    hub.output,
    /Language server crashed: exited with code 2\n--- Crash Stack Trace ---\npanic:/,
  );
  assert.match(await hub.evaluate(page, 'logs.getElectronLogs()'), /goroutine 1 \[running\]/);
  await hub.quit();
});

test('the page is loaded again also if the server returns on the same port', async () => {
  // With a fixed port the address stays the same, so the missing `isOld` is what shows that the
  // page was loaded again.
  const port = await getFreeLoopbackPort();
  const { hub } = await crashAndReturn({ env: { TARROW_LS_PORT: String(port) } });
  assert.deepEqual(ports(hub), [port, port]);
  await hub.quit();
});

test('a flag that is switched on at the server reaches the store', async () => {
  const hub = await Hub.start({ server: { flags: ['enable-wcv-three-layer-stack'] } });
  const items = () => JSON.parse(readFileSync(join(hub.userData, 'app_storage.json'), 'utf8'));
  // Reading throws while the file is absent or holds incomplete JSON, which only means that the
  // flag isn't there yet.
  await hub.until('the flag', () => {
    try {
      return items()['enable-wcv-three-layer-stack'] === 'true';
    } catch {
      return false;
    }
  });
  assert.ok(!('enable-vmr-hub-cua-macos' in items()));
  await hub.quit();
});

test('a headless run has no window, and sends typed lines to the server', async () => {
  const hub = new Hub({ env: { ELECTRON_OZONE_PLATFORM_HINT: 'headless' } });
  await hub.until('the banner', () => /Local: +https:\/\/127/.test(hub.output));
  hub.process.stdin?.write('code-1234\n');
  await hub.until('the line', () =>
    hub
      .serverEvents()
      .some((event) => event.event === 'stdin' && event.text.includes('code-1234\n')),
  );
  // Checked after the typed line has arrived, so the empty lists describe a running application
  // and not one that is still starting.
  assert.deepEqual(await hub.ask('windows'), []);
  assert.deepEqual(await hub.ask('pages'), []);
  await hub.quit();
});
