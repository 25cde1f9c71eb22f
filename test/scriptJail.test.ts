/*
 * Starts a Hub with one page, lets that page run scripts through `electronNative.runScriptInJail`,
 * and checks what such a script and the page around it can reach. A local TCP server is the
 * forbidden target: it counts connections and drops them at once. Server, Hub and page are shared
 * by the tests, and the counter is never reset, so a connection made in one test also fails later
 * checks for zero.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { after, before, test } from 'node:test';
import { Hub } from './hub.ts';

let connections = 0;
const server = createServer((socket) => {
  connections += 1;
  socket.destroy();
});
let hub: Hub;
let page: number;
let address: string;

before(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  address = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  hub = await Hub.start();
  page = await hub.page();
  // The page's side of a call takes the port from the message and answers requests on it. The
  // answer joins jail id, method and parameters, so a result shows which jail asked for what.
  await hub.evaluate(
    page,
    `addEventListener('message', ({ data, source, ports: [port] }) => {
      if (source !== window || data.type !== 'vmr-script-jail-port' || !port) return;
      port.onmessage = ({ data: { id, method, params } }) => {
        const value = data.jailId + ' ' + method + 's ' + params;
        port.postMessage({ type: 'rpc-result', id, ok: true, value });
      };
    })`,
  );
});
after(async () => {
  await hub.quit();
  server.close();
});

const run = (jailId: string, modelScript: string) => {
  const pageFacadeBundle = '({ callRpc }) => ({ ask: (what) => callRpc("ask", what) })';
  const request = JSON.stringify({ jailId, pageFacadeBundle, modelScript });
  return hub.evaluate(page, `electronNative.runScriptInJail(${request})`);
};

test("a Hub page answers its script's calls", async () => {
  // The call yields 'a' + ' ' + 'ask' + 's ' + 'x', and the script's own + 1 makes it 'a asks x1'.
  const outcome = await run('a', 'return (await page.ask("x")) + 1');
  assert.deepEqual(outcome, { ok: true, value: 'a asks x1' });
  assert.equal(await hub.evaluate(page, 'electronNative.abortScriptJail("a")'), false);
});

test("a jailed script can't reach the network", async () => {
  // A worker has no open event and reports by a message instead, so either event counts as
  // success.
  const opened = (type: string, url: string) =>
    `new Promise((resolve, reject) => {
      const way = new ${type}('${url}');
      way.onopen = way.onmessage = resolve;
      way.onerror = reject;
    })`;
  const fetching = `fetch('http://${address}/nested').then(() => postMessage(1), () => { throw 1 })`;
  const ways = [
    `fetch('http://${address}/')`,
    `fetch('http://${address}/', { mode: 'no-cors', method: 'POST', body: 'x', keepalive: true })`,
    `import('http://${address}/')`,
    `importScripts('http://${address}/')`,
    opened('WebSocket', `ws://${address}/`),
    opened('WebSocket', `wss://${address}/`),
    opened('EventSource', `http://${address}/`),
    opened('Worker', `data:text/javascript,${encodeURIComponent(fetching)}`),
    `new WebTransport('https://${address}/').ready`,
  ];
  const script = `const open = [];
    for (const way of ${JSON.stringify(ways)}) {
      try { await (0, eval)(way); open.push(way); } catch {}
    }
    return open`;
  assert.deepEqual(await run('ways', script), { ok: true, value: [] });
  // The server drops each socket, so a request that got through would still fail in the script.
  // The counter reveals it.
  assert.equal(connections, 0);
});

test("the page around a jailed script can't navigate or load anything", async () => {
  assert.equal(await hub.evaluate(page, 'electronNative.warmScriptJail()'), true);
  // The page of the last run may still be closing.
  const { pages, jail } = await hub.until('two waiting pages', async () => {
    const pages = await hub.ask('pages');
    // The third name must stay empty: with three blank pages the result is undefined and the wait
    // goes on.
    const [jail, second, closing] = pages.filter(({ url }) => url === 'about:blank');
    return jail && second && !closing ? { pages, jail } : undefined;
  });
  const url = `http://${address}/`;
  // An iframe fires no error event for a failed load, so it counts as done at once, while image
  // and script are awaited.
  const opened = await hub.evaluate(
    jail.id,
    `(async () => {
      const opened = open('${url}');
      const failed = ['img', 'iframe', 'script'].map((name) => {
        const element = Object.assign(document.createElement(name), { src: '${url}' });
        document.body.append(element);
        return name === 'iframe' || new Promise((resolve) => { element.onerror = resolve; });
      });
      navigator.sendBeacon('${url}');
      await Promise.all(failed);
      const granted = await navigator.permissions.query({ name: 'geolocation' });
      location.href = '${url}';
      return [opened, granted.state];
    })()`,
  );
  assert.deepEqual(opened, [null, 'denied']);
  assert.equal(await hub.evaluate(jail.id, 'location.href'), 'about:blank');
  // The beacon and the iframe report no failure to the script, so the counter has to show that
  // they sent nothing.
  const left = await hub.ask('pages');
  assert.deepEqual([left.length, connections], [pages.length, 0]);
});
