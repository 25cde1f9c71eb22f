/*
 * Runs a real page in the shell and checks that the application's handlers decide what it may do
 * and what it believes it may do. Both tests load the same local page, each in a session of its
 * own, so a handler set by one doesn't affect the other. Refusals, their event and their details
 * are tested first, then an answer that comes late.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';

const server = createServer((_request, response) =>
  response.writeHead(200, { 'content-type': 'text/html' }).end('<body>A page'),
);
let stop: () => Promise<void>;
let url: string;

before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system pick a free one, so the address is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
});
after(async () => {
  // Connections that are kept alive would hold the server open.
  server.close().closeAllConnections();
  await stop();
});

async function open(partition: string): Promise<WebContents> {
  const { webContents } = new WebContentsView({ webPreferences: { partition } });
  await webContents.loadURL(url);
  return webContents;
}

/** Code that needs each permission, and the error if it is refused. */
const PERMISSIONS = {
  fullscreen: [
    'document.body.requestFullscreen().then(() => document.exitFullscreen())',
    'TypeError',
  ],
  pointerLock: ['document.body.requestPointerLock()', 'NotAllowedError'],
  'clipboard-sanitized-write': ['navigator.clipboard.writeText("x")', 'NotAllowedError'],
  media: ['navigator.mediaDevices.getUserMedia({ audio: true })', 'NotAllowedError'],
  notifications: ['Notification.requestPermission()', 'denied'],
};
/**
 * Gives the result or the error's name, so that both can be compared as text. The last argument
 * runs the code as a user gesture, which fullscreen needs.
 */
const wish = (page: WebContents, code: string) =>
  page.executeJavaScript(`${code}.then((answer) => answer, (error) => error.name)`, true);

test('a page gets only permissions that the application grants, also late', async () => {
  const page = await open('asked');
  const asked: [string, unknown][] = [];
  page.session.setPermissionRequestHandler((contents, permission, answer, details) => {
    assert.equal(contents, page);
    asked.push([permission, details]);
    answer(false);
  });
  for (const [permission, [code = '', refusal]] of Object.entries(PERMISSIONS)) {
    assert.equal(await wish(page, code), refusal, permission);
  }
  // Each use must have asked once, in the order of the table.
  assert.deepEqual(
    asked.map(([permission]) => permission),
    Object.keys(PERMISSIONS),
  );
  // The older function returns no promise, so the event tells the outcome. Listening to both
  // events ends the wait either way.
  const older = `new Promise((resolve) => {
    document.onfullscreenchange = document.onfullscreenerror = ({ type }) => resolve(type);
    document.body.webkitRequestFullscreen();
  })`;
  assert.equal(await page.executeJavaScript(older, true), 'fullscreenerror');
  const mediaDetails = { mediaTypes: ['audio'], securityOrigin: new URL(url).origin };
  assert.deepEqual(asked[3]?.[1], { requestingUrl: url, isMainFrame: true, ...mediaDetails });

  const { promise, resolve } = Promise.withResolvers<void>();
  page.session.setPermissionRequestHandler((_contents, _permission, answer) => {
    void promise.then(() => answer(true));
  });
  const waiting = wish(page, PERMISSIONS.notifications[0] ?? '');
  // The question is still open here, so this shows that the page keeps running meanwhile.
  assert.equal(await page.executeJavaScript('"goes on"'), 'goes on');
  resolve();
  assert.equal(await waiting, 'granted');
});

test('the permission check decides which permissions a page seems to have', async () => {
  const page = await open('checked');
  const query = () =>
    page.executeJavaScript(`Promise.all(['microphone', 'geolocation'].map(async (name) =>
      (await navigator.permissions.query({ name })).state))`);
  assert.deepEqual(await query(), ['granted', 'granted']);
  page.session.setPermissionCheckHandler(
    (_contents, permission, origin, { mediaType }) =>
      permission === 'media' && mediaType === 'audio' && origin === new URL(url).origin,
  );
  // "microphone" arrives as "media" with "audio" and passes, while "geolocation" fails on the
  // first comparison.
  assert.deepEqual(await query(), ['granted', 'denied']);
});
