/*
 * Tests proxies in two ways: by loading pages through a real one, and by calling `proxyChooser`
 * with a table of rules. The proxy here notes each address it is asked for and then connects to
 * the same local server, whatever the name was. So a name that doesn't exist still gives the page
 * "There", which shows that the shell left resolving it to the proxy.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { after, before, test } from 'node:test';
import { session, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { proxyChooser } from './proxies.ts';

const server = createServer((_request, response) => response.end('<title>There</title>'));
/** Addresses that were requested from the proxy. */
const proxied: string[] = [];
const proxy = createServer().on('connect', (asked, client) => {
  proxied.push(asked.url ?? '');
  const upstream = connect(port(server), '127.0.0.1', () => {
    client.write('HTTP/1.1 200 Yes\r\n\r\n');
    upstream.pipe(client).pipe(upstream);
  });
  // Without a listener, an error on a socket would end the process. Each side also closes the
  // other.
  upstream.on('error', () => client.destroy());
  client.on('error', () => upstream.destroy());
});
const port = (listening: typeof server) => (listening.address() as AddressInfo).port;
let stop: () => Promise<void>;

before(async () => {
  ({ stop } = await startShell());
  for (const each of [server, proxy]) await once(each.listen(0, '127.0.0.1'), 'listening');
});
after(async () => {
  await stop();
  for (const each of [server, proxy]) each.close().closeAllConnections();
});

test("pages and the application's requests use the session's proxy, which resolves the names", async () => {
  const browsing = session.fromPartition('proxied');
  const { webContents } = new WebContentsView({ webPreferences: { session: browsing } });
  await webContents.loadURL(`http://127.0.0.1:${port(server)}/`);
  const proxyRules = `http://127.0.0.1:${port(proxy)}`;
  await browsing.setProxy({ proxyRules, proxyBypassRules: '<-loopback>' });
  // Connections opened before the proxy was set could otherwise be used again.
  await browsing.closeAllConnections();
  await webContents.loadURL('http://only.there/');
  assert.equal(webContents.getTitle(), 'There');
  assert.match(await (await browsing.fetch('http://other.there/')).text(), /There/);
  await webContents.loadURL('http://127.0.0.1:7777/');
  for (const address of ['only.there:80', 'other.there:80', '127.0.0.1:7777']) {
    assert.ok(proxied.includes(address), address);
  }

  // The server still listens, so the load fails only if the session doesn't fall back to a direct
  // connection.
  proxy.close().closeAllConnections();
  await browsing.closeAllConnections();
  await assert.rejects(webContents.loadURL(`http://127.0.0.1:${port(server)}/`));
});

test('proxy rules choose a proxy, and bypass rules a direct connection', () => {
  // Each case has the rules, the address and the expected proxy, where undefined means a direct
  // connection. For example, `other:81` bypasses only port 81, so `other:80` takes the proxy.
  const cases: [Electron.ProxyConfig, string, string | undefined][] = [
    [{ proxyRules: 'socks5://127.0.0.1:99' }, 'a.example:80', 'socks 127.0.0.1:99'],
    [{ proxyRules: 'proxy:99,direct://' }, 'a.example:80', 'http proxy:99'],
    [{ proxyRules: 'direct://' }, 'a.example:80', undefined],
    [{ proxyRules: 'proxy:99' }, 'localhost:80', undefined],
    [{ proxyRules: 'proxy:99', proxyBypassRules: '<-loopback>' }, 'localhost:80', 'http proxy:99'],
    [{ proxyRules: 'proxy:99', proxyBypassRules: '*.example;other:81' }, 'a.example:80', undefined],
    [{ proxyRules: 'proxy:99', proxyBypassRules: 'other:81' }, 'other:80', 'http proxy:99'],
    [{ mode: 'pac_script', pacScript: 'data:,' }, 'a.example:80', undefined],
  ];
  for (const [config, address, expected] of cases) {
    const [host = '', port] = address.split(':');
    const chosen = proxyChooser(config)({ host, port: Number(port) });
    assert.equal(chosen && `${chosen.kind} ${chosen.host}:${chosen.port}`, expected, address);
  }
});
