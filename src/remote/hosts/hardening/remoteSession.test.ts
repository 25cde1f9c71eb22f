/*
 * Checks the hardening of a host's session and window in a real Electron window that shows a page
 * from a local HTTPS server. The setup hands the session callbacks that read the variables below
 * at each call, so a test changes the outcome by assigning to them between steps. Page code runs
 * through one helper that turns success or failure into a plain value to compare. The later tests
 * reuse the same server and window, so the first one puts the origin back after changing it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { app, BrowserWindow, session as sessions, type WebContents } from 'electron';
import { makeCertificate } from '../../../../test/certificates.ts';
import { startShell } from '../../../../test/shell.ts';
import { certFingerprint256 } from '../../../util/lsTrust.ts';
import { registerRemoteWindow } from '../../../windows/backends.ts';
import { hardenRemoteSession, trustServerCertificate } from './remoteSession.ts';
import { hardenRemoteWindow } from './remoteWindow.ts';

const certificate = makeCertificate();
const server = createServer(certificate, (_request, response) =>
  response.writeHead(200, { 'content-type': 'text/html' }).end('<body>A page'),
);
const partition = 'persist:ssh-0123456789ab';
let stop: () => Promise<void>;
let window: BrowserWindow;
/** Origin of the host's page. */
let origin: string | undefined;
/**
 * Decides what a permission query reports, not whether a request leads to a question.
 */
let isRefused = false;
let asked: WebContents[] = [];
let answer = async () => true;

before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system pick a free port, which is known only once the server listens. The
  // origin is therefore built afterwards.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const session = sessions.fromPartition(partition);
  // Registered before the hardening, so that the empty list below shows that hardening removes
  // scripts already present.
  session.registerPreloadScript({ type: 'frame', filePath: '/nowhere' });
  hardenRemoteSession(session, {
    allowedOrigin: () => origin,
    onBlocked: () => assert.fail('a failed report'),
    askMicrophone: (page) => {
      asked.push(page);
      return answer();
    },
    microphoneRefused: () => isRefused,
  });
  assert.deepEqual(session.getPreloadScripts(), []);
  trustServerCertificate(session, certFingerprint256(certificate.cert));
  window = new BrowserWindow({ webPreferences: { partition } });
  registerRemoteWindow(window, { kind: 'ssh', hostId: '0123456789ab', label: 'box' });
  hardenRemoteWindow(window);
  await window.loadURL(`${origin}/`);
});
after(async () => {
  window.destroy();
  // Closing alone only stops new connections; those the page keeps open have to be ended too.
  server.close().closeAllConnections();
  await stop();
});

/** Runs code in the host's page, and resolves to its result or to the error's name. */
const outcomeOf = (code: string) =>
  window.webContents.executeJavaScript(
    `${code}.then((all) => all ?? 'yes', (it) => it.name)`,
    true,
  );
const record = (asked: string) => outcomeOf(`navigator.mediaDevices.getUserMedia(${asked})`);
const DENIED = 'NotAllowedError';

test("a host's page gets the microphone if the user agrees, and no other device", async () => {
  const own = origin;
  // Anything but a denial passes, since a computer without a microphone can fail with another
  // error. The list of askers shows that the question was put.
  assert.notEqual(await record('{ audio: true }'), DENIED);
  assert.deepEqual(asked, [window.webContents]);
  asked = [];
  const held = 'navigator.permissions.query({ name: "microphone" }).then(({ state }) => state)';
  assert.equal(await outcomeOf(held), 'granted');
  isRefused = true;
  assert.equal(await outcomeOf(held), 'denied');
  // A write resolves to undefined, which the helper reports as 'yes'.
  assert.equal(await outcomeOf('navigator.clipboard.writeText("a")'), 'yes');

  const refused = {
    both: record('{ audio: true, video: true }'),
    camera: record('{ video: true }'),
    clipboard: outcomeOf('navigator.clipboard.readText()'),
    notifications: outcomeOf(
      'Notification.requestPermission().then((it) => { throw { name: it } })',
    ),
  };
  const names = await Promise.all(Object.values(refused));
  // The names come in the order of the object's keys. The notification request resolves to its
  // verdict instead of rejecting, so its code throws that verdict as a name to send it down the
  // same path.
  assert.deepEqual(names, [DENIED, DENIED, DENIED, 'denied']);
  // With no known origin no page counts as the host's own, so even audio alone is denied. The list
  // was emptied after the first request, so its staying empty covers this request and the refused
  // ones before it.
  origin = undefined;
  assert.equal(await record('{ audio: true }'), DENIED);
  origin = own;
  assert.deepEqual(asked, []);

  // The host's server has moved while the user was asked.
  answer = async () => {
    // The user agrees, but the page no longer matches the origin, so the answer must be checked
    // against the origin of that moment.
    origin = 'https://127.0.0.1:1';
    return true;
  };
  assert.equal(await record('{ audio: true }'), DENIED);
  origin = own;
  // One entry shows that the denial came after the question and not in place of it.
  assert.equal(asked.length, 1);
});

test("another server on the port of a host's server is refused", async (t) => {
  const stranger = createServer(makeCertificate(), (_request, response) => response.end('Hello'));
  t.after(() => stranger.close());
  await once(stranger.listen(0, '127.0.0.1'), 'listening');
  const { port } = stranger.address() as AddressInfo;
  // Without a known certificate, that of the first answer counts.
  for (const known of [certFingerprint256(certificate.cert), undefined]) {
    // Each round has a partition of its own, so that what one session has learned can't help the
    // other. Without the "persist:" prefix it lives in memory only.
    const session = sessions.fromPartition(`trust-${known}`);
    trustServerCertificate(session, known);
    // Has to come first: in the round without a fingerprint, this answer settles which certificate
    // the next fetch is measured against.
    await session.fetch(`${origin}/`);
    await assert.rejects(session.fetch(`https://127.0.0.1:${port}/`), /ERR_CERT/);
  }
});

test("a host's page gets no client certificate of this computer", async () => {
  const local = new BrowserWindow();
  const sent: unknown[] = [];
  // Only the host's page may add entries: one for the prevented default, one for a callback
  // without a certificate. The local window and the missing page must leave the event alone;
  // handling them as well would give more than two.
  for (const page of [window.webContents, local.webContents, null]) {
    const event = { preventDefault: () => sent.push('chosen here') };
    app.emit('select-client-certificate', event, page, '', [], (chosen?: object) =>
      sent.push(chosen),
    );
  }
  local.destroy();
  assert.deepEqual(sent, ['chosen here', undefined]);
});
