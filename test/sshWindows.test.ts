/*
 * Connects a Hub to a host and checks the window that opens for it. A test starts a host, then a
 * Hub, and after connecting gets either the host's page from hostWindow or a page of the Hub's own
 * from ownPage. A connect that answers ok doesn't mean that the page has loaded, so a failed load
 * is read from the window itself. The Hub quits by an explicit call, which comes before the host
 * goes out of scope and is disposed.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { test } from 'node:test';
import type { ServerScript } from '../standins/languageServer/script.ts';
import { ON_LINUX } from './remoteHome.ts';
import { SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

test("a Hub page connects to a host, whose page can't leave the host", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const hub = await SshHub.start();
  const { result, said } = await hub.connect(host);
  assert.deepEqual(result, { ok: true });
  assert.deepEqual(
    [said[0], said.at(-1)],
    ['Connecting to box…', 'Connecting to the Quorvane server on box…'],
  );
  const { page, window } = await hub.hostWindow(host);

  // A server on this computer. It is in the host's local network, too.
  const reached: string[] = [];
  const server = createServer((socket) => {
    // The stand-in shell opens a connection even for a blocked WebSocket, but sends nothing.
    socket.on('data', (data) => reached.push(data.toString('latin1')));
    // A connection that is cut raises 'error' on the socket, and without a listener Node would
    // throw it and end the test.
    socket.on('error', () => {});
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const outcomes = await hub.evaluate(
    page,
    `(async () => {
      const socket = (url) => new Promise((resolve, reject) => {
        const socket = new WebSocket(url);
        socket.onopen = resolve;
        socket.onerror = reject;
      });
      const port = ${port};
      const tries = [
        fetch(location.origin + '/own'),
        socket(location.origin.replace('https', 'wss') + '/own-socket'),
        ...['127.0.0.1', 'localhost', '[::1]'].flatMap((host) => [
          fetch('https://' + host + ':' + port, { mode: 'no-cors' }),
          fetch('http://' + host + ':' + port, { mode: 'no-cors' }),
          socket('ws://' + host + ':' + port),
          socket('wss://' + host + ':' + port),
        ]),
        fetch('https://169.254.169.254/', { mode: 'no-cors' }),
      ];
      return (await Promise.allSettled(tries)).map(({ status }) => status);
    })()`,
  );
  // allSettled keeps the order of the tries. The one success is the fetch from the page's own
  // origin; the 14 failures are the WebSocket to that origin, 3 names × 4 ways = 12 tries for this
  // computer, and the link-local address.
  assert.deepEqual(outcomes, ['fulfilled', ...Array(14).fill('rejected')]);
  assert.deepEqual(reached, []);
  // The WebSocket to the page's own origin fails as the blocked ones do, so only the host's log
  // can show that this one got through to the server.
  assert.ok(
    host.home.events().some((each) => each.event === 'request' && each.url === '/own-socket'),
  );
  assert.match(hub.output, /\[SSH\] Blocked a request from the box window to https:\/\/localhost:/);
  server.close();

  await hub.evaluate(
    page,
    `document.title = '\\u202Exob';
    for (const url of ['http://192.168.1.1/', 'mailto:me@docs.example', 'https://docs.example/a']) {
      window.open(url);
      electronNative.openExternal(url);
    }
    location.href = 'https://docs.example/b';
    addEventListener('beforeunload', (event) => event.preventDefault());`,
  );
  const opened = () => hub.ask('opened');
  await hub.until('the links', async () => (await opened()).length >= 3);
  const links = (await opened()).map(({ target }) => target);
  // Three addresses opened in two ways and one navigation make seven tries, but only the https
  // ones come through: a twice and b once. Sorting drops the order in which they arrived.
  assert.deepEqual(
    links.toSorted(),
    ['a', 'a', 'b'].map((name) => `https://docs.example/${name}`),
  );

  // A second connect uses the window that is open already.
  await hub.evaluate(
    page,
    'window.intents = [], void sshRemote.onIntent((it) => intents.push(it))',
  );
  await hub.connect(host, { intent: 'newProject' });
  await hub.until('the intent', () => hub.evaluate(page, 'intents.includes("newProject")'));

  // Chromium runs the page's `beforeunload` question only after a click.
  await hub.ask('click', window, 200, 200);
  await hub.ask('act', window, 'close');
  await hub.until('the window to close', async () => !(await hub.windowOf(host)));
  await hub.until('ssh to end', () => host.connections === 0);
  // The server still runs, and the next connect finds it.
  assert.deepEqual((await hub.connect(host)).result, { ok: true });
  await hub.hostWindow(host);
  // A single 'start' event after all these connects proves that the later ones found the running
  // server.
  assert.equal(host.home.events().filter(({ event }) => event === 'start').length, 1);
  // The lookahead lets the two redacted spellings pass, and any other text after #t= fails the
  // test.
  assert.doesNotMatch(hub.output, /#t=(?!REDACTED|<redacted>)/);
  await hub.quit();
});

test("a window whose host's page doesn't load says why", ON_LINUX, async () => {
  const cases: [script: ServerScript, reason: RegExp][] = [
    [
      { unavailable: 2 },
      /\nThe Quorvane server on box didn't give this window a sign-in token \(.*503/,
    ],
    [{ deafUntil: 'awake' }, /\nThe Quorvane server on box didn't show its page \(ERR_/],
  ];
  for (const [script, reason] of cases) {
    await using host = await SshHost.start({ script });
    const hub = await SshHub.start();
    assert.deepEqual((await hub.connect(host)).result, { ok: true });
    const page = await hub.ownPage('Disconnected from box');
    const window = (await hub.windowOf(host)) ?? 0;
    const [text, buttons] = await hub.evaluate<[string, string[]]>(
      page,
      '[document.body.innerText, [...document.links].map((link) => link.text)]',
    );
    assert.match(text, reason);
    assert.deepEqual(buttons, ['Reconnect', 'Stop Server', 'Close']);
    // The second case's script waits for 'awake', so the write has to come before Reconnect for
    // the new attempt to succeed. The first case's script doesn't name it.
    host.home.write('awake', '');
    await hub.press(window, page, 'Reconnect');
    await hub.hostWindow(host);
    await hub.quit();
  }
});

test("connecting again loads a host's page that didn't load before", ON_LINUX, async () => {
  await using host = await SshHost.start({ script: { unavailable: 2 } });
  const hub = await SshHub.start();
  await hub.connect(host);
  await hub.ownPage('Disconnected from box');
  // Here the retry is a new connect from the Hub instead of the Reconnect button in the window.
  await hub.connect(host);
  await hub.hostWindow(host);
  await hub.quit();
});
