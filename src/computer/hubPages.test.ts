/*
 * Checks which addresses and which senders count as the Hub. A local HTTPS server plays the
 * language server: its port goes to setActiveLanguageServerAuth before the shell starts, so that
 * the pages loaded from it have the address the checks expect. The first test gives plain values
 * to isHubUiUrl, while the second loads the server's page in real windows and asks isFromHub about
 * them.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { BrowserWindow, type WebContents, WebContentsView } from 'electron';
import { makeCertificate } from '../../test/certificates.ts';
import { startShell } from '../../test/shell.ts';
import { setActiveLanguageServerAuth } from '../languageServer/endpoint.ts';
import { registerRemoteWindow } from '../windows/backends.ts';
import { registerHubWindow } from '../windows/registry.ts';
import { isFromHub, isHubUiUrl } from './hubPages.ts';

/**
 * The page contains a frame of its own origin, so that the second test has a sender frame which
 * differs from the Hub only in not being the main frame.
 */
const server = createServer(makeCertificate({ names: ['127.0.0.1'] }), (_request, response) =>
  response
    .writeHead(200, { 'content-type': 'text/html' })
    .end('<iframe srcdoc="A frame of the same origin"></iframe>'),
);
let stop: () => Promise<void>;
let url: string;
before(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  url = `https://127.0.0.1:${port}/`;
  setActiveLanguageServerAuth({ port });
  ({ stop } = await startShell());
});
after(async () => {
  await stop();
  server.close();
});

test("only addresses of the language server and of the development server are the Hub's", () => {
  // Each case holds the address, the language server's port, the development address and the
  // expected answer. With port 0 the origins would agree, so only the lsPort > 0 check refuses
  // that address. A data: and a file: address both have the origin "null" and would match each
  // other if that origin weren't refused first.
  const cases: [string, number, string | undefined, boolean][] = [
    ['https://127.0.0.1:5000/a?b#c', 5000, undefined, true],
    ['https://127.0.0.1:5001/', 5000, undefined, false],
    ['http://127.0.0.1:5000/', 5000, undefined, false],
    ['https://127.0.0.1.evil.example:5000/', 5000, undefined, false],
    ['https://127.0.0.1:0/', 0, undefined, false],
    ['http://localhost:3000/x', 0, 'http://localhost:3000', true],
    ['data:text/html,x', 5000, 'file:///x', false],
    ['', 5000, 'nonsense', false],
  ];
  for (const [url, port, devUrl, expected] of cases) {
    assert.equal(isHubUiUrl(url, port, devUrl), expected, url);
  }
});

test("only a Hub page's main frame counts as the Hub, and only while its local window shows the Hub", async () => {
  const open = async (contents: WebContents) => {
    // Answering 0 accepts the certificate that the test made, which the session would otherwise
    // reject.
    contents.session.setCertificateVerifyProc((_request, answer) => answer(0));
    await contents.loadURL(url);
    return contents;
  };
  const [local, ssh] = ['', 'host'].map((partition) => {
    const window = new BrowserWindow({ webPreferences: { partition } });
    registerHubWindow(window);
    return window;
  }) as [BrowserWindow, BrowserWindow];
  // This window shows the same address and is registered as a Hub window too, so only its being
  // remote can make the check fail.
  registerRemoteWindow(ssh, { kind: 'ssh', hostId: '0123456789ab', label: 'A host' });
  const hub = await open(local.webContents);
  const speaks = (sender: WebContents, senderFrame = sender.mainFrame) =>
    isFromHub({ sender, senderFrame });
  assert.equal(speaks(hub), true);
  assert.equal(speaks(hub, hub.mainFrame.frames[0]), false);
  assert.equal(speaks(await open(ssh.webContents)), false);
  const tab = await open(new WebContentsView().webContents);
  assert.equal(speaks(tab), false);
  // The contents still belong to a local Hub window, but their address no longer does.
  await hub.loadURL('data:text/html,Another');
  assert.equal(speaks(hub), false);
  tab.close();
  for (const window of [local, ssh]) window.destroy();
});
