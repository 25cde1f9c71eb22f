/*
 * Checks which pages PreviewViewers lets use WebRTC over loopback and which ones hear about agents
 * at work. Real windows load pages from a local HTTP server whose address is passed as the
 * development address, so they count as showing the Hub. The tests then read each page's WebRTC
 * policy, or replace its send method to record the messages.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { BaseWindow, BrowserWindow, WebContentsView } from 'electron';
import { switches } from '../../shell/testing/index.ts';
import { startShell } from '../../test/shell.ts';
import { CaptureWindow } from '../browserStream/capture/captureWindow.ts';
import { registerHubWindow } from '../windows/registry.ts';
import { registerCustomSchemes } from '../windows/schemes/customSchemes.ts';
import { PreviewViewers } from './previewViewers.ts';

/**
 * An answer with status 204 has no page, so the browser stays on the one it shows. The second test
 * step uses this for a navigation that starts but never arrives.
 */
const server = createServer((request, response) =>
  response
    .writeHead(request.url === '/nothing' ? 204 : 200, { 'content-type': 'text/html' })
    .end('x'),
);
const urlOf = (host: string, path = '/') =>
  `http://${host}:${(server.address() as AddressInfo).port}${path}`;

let stop: () => Promise<void>;
before(async () => {
  server.listen(0);
  await once(server, 'listening');
  registerCustomSchemes();
  ({ stop } = await startShell());
});
after(async () => {
  await stop();
  server.close();
});

test('only Hub pages may use WebRTC over loopback, as long as they show the Hub', async (t) => {
  // Must exist before the window, because it restricts pages from the moment they are created.
  const viewers = new PreviewViewers({ devUrl: urlOf('127.0.0.1') });
  assert.ok(switches.has('allow-loopback-in-peer-connection'));
  const window = new BrowserWindow();
  const { webContents } = window;
  const policy = () => webContents.getWebRTCIPHandlingPolicy();
  const RESTRICTED = 'default_public_interface_only';
  assert.equal(policy(), RESTRICTED);
  registerHubWindow(window);
  await webContents.loadURL(urlOf('127.0.0.1'));
  assert.deepEqual([policy(), viewers.isViewer(webContents)], ['default', true]);

  // This listener was added after the one in PreviewViewers, so it runs later and records the
  // policy already taken away at the start of the navigation.
  const started: string[] = [];
  webContents.on('did-start-navigation', () => started.push(policy()));
  // The navigation never arrives, so the page goes on showing the Hub.
  await assert.rejects(webContents.loadURL(urlOf('localhost', '/nothing')));
  // Gives the remaining events of the failed load a turn, since the end of loading is what
  // restores the policy.
  await new Promise(setImmediate);
  assert.deepEqual([started, policy()], [[RESTRICTED], 'default']);
  await webContents.loadURL(urlOf('localhost'));
  assert.deepEqual([policy(), viewers.isViewer(webContents)], [RESTRICTED, false]);
  await webContents.loadURL(urlOf('127.0.0.1'));
  assert.equal(policy(), 'default');

  // The tab shows the Hub's address but is not the page of a Hub window, so it stays restricted.
  const { webContents: tab } = new WebContentsView();
  await tab.loadURL(urlOf('127.0.0.1'));
  assert.deepEqual([tab.getWebRTCIPHandlingPolicy(), viewers.isViewer(tab)], [RESTRICTED, false]);

  const { mock } = t.mock.method(webContents, 'send', () => {});
  // The second call changes nothing and so sends nothing.
  for (const isActive of [true, true]) viewers.setActive(isActive);
  const many = Array.from({ length: 40 }, (_, i) => `c${i}`);
  // The first list becomes a, b: the duplicate and the invalid "x y" are dropped and the rest is
  // sorted. The second is then equal and sends nothing, so the third message carries the 40 ids,
  // cut to 32.
  for (const ids of [['b', 'a', 'a', 'x y'], ['a', 'b'], many]) viewers.setActiveAgents(ids);
  const sent = mock.calls.map(({ arguments: [channel, value] }) => [channel, value]);
  assert.deepEqual(sent.slice(0, 2), [
    ['computer-preview:active', true],
    ['computer-preview:active-agents', ['a', 'b']],
  ]);
  assert.equal((sent[2]![1] as string[]).length, 32);
  tab.close();
  window.destroy();
});

test('Hub pages hear that agents are at work though another one has crashed', async (t) => {
  const viewers = new PreviewViewers({ devUrl: urlOf('127.0.0.1') });
  const [crashed, sound] = [new BrowserWindow(), new BrowserWindow()];
  for (const window of [crashed, sound]) {
    registerHubWindow(window);
    await window.webContents.loadURL(urlOf('127.0.0.1'));
  }
  // The crashed page is still in a registered window, so the push comes across it. An exception
  // there would end the loop and could keep the message from the other window.
  crashed.webContents.forcefullyCrashRenderer();
  await once(crashed.webContents, 'render-process-gone');
  const { mock } = t.mock.method(sound.webContents, 'send', () => {});
  viewers.setActive(true);
  assert.equal(mock.callCount(), 1);
  for (const window of [crashed, sound]) window.destroy();
});

test('the page that captures tabs may use WebRTC on all networks', async () => {
  // Its listener restricts the capture window's page too, so the policy read below shows that the
  // capture window sets its own afterwards.
  new PreviewViewers();
  const capture = new CaptureWindow({ onPageEvent() {}, onEnd() {} });
  await capture.ready;
  const { webContents } = BaseWindow.getAllWindows().at(-1) as BrowserWindow;
  assert.equal(webContents.getWebRTCIPHandlingPolicy(), 'default');
  capture.dispose('');
});
