/*
 * Checks how pages and the application's own requests treat certificates, against one local HTTPS
 * server. The tests share that server and build on each other: the first adds its certificate to
 * the test authorities, the second swaps the server's certificate, and the third meets the one
 * that was set last. Their order therefore matters.
 */
import assert from 'node:assert/strict';
import { createHash, X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Certificate, session, WebContentsView } from 'electron';
import { makeCertificate } from '../../test/certificates.ts';
import { startShell } from '../../test/shell.ts';
import { switches, testAuthorities } from '../testing/index.ts';

const certificate = makeCertificate({ names: ['good.test'] });
const allowed = makeCertificate({ names: ['allowed.test'] });
const { publicKey } = new X509Certificate(allowed.cert);
/**
 * The switch lists base64 SHA-256 hashes of public keys in DER form, which is also what the shell
 * computes from a server's certificate.
 */
const key = createHash('sha256').update(publicKey.export({ type: 'spki', format: 'der' }));
switches.set('ignore-certificate-errors-spki-list', key.digest('base64'));
let requests = 0;
const server = createServer(certificate, (request, response) => {
  requests += 1;
  response.end(`<title>${request.headers.host}</title>`);
});
let stop: () => Promise<void>;
let userData: string;
let port: number;

before(async () => {
  ({ stop, userData } = await startShell());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
});
after(async () => {
  server.close().closeAllConnections();
  await stop();
});

test('a page uses an invalid certificate only if the application accepts it, asked for each connection', async () => {
  const { webContents } = new WebContentsView();
  const url = `https://good.test:${port}/`;
  await assert.rejects(webContents.loadURL(url), { code: 'ERR_CERT_AUTHORITY_INVALID' });
  // The refusal comes during the handshake, so no HTTP request has reached the server.
  assert.equal(requests, 0);

  const told: [string, string, Certificate, boolean][] = [];
  let isTaken = true;
  webContents.on('certificate-error', (event, at, error, shown, answer, isMainFrame) => {
    told.push([at, error, shown, isMainFrame]);
    // This must happen while the event is being emitted, as the shell reads it right afterwards.
    // The answer itself may come later, which the delay on the next line tries out.
    event.preventDefault();
    setImmediate(() => answer(isTaken));
  });
  await webContents.loadURL(url);
  assert.equal(webContents.getTitle(), `good.test:${port}`);
  const [[at, error, shown, isMainFrame] = []] = told;
  assert.deepEqual([at, error, isMainFrame], [url, 'net::ERR_CERT_AUTHORITY_INVALID', true]);
  assert.deepEqual([shown?.subjectName, shown?.issuerName], ['good.test', 'good.test']);
  assert.ok(shown && shown.validStart < Date.now() / 1000 && shown.validExpiry > Date.now() / 1000);

  isTaken = false;
  // A connection that is still open would be used again without a new question about its
  // certificate.
  await webContents.session.closeAllConnections();
  await webContents.loadURL('data:text/html,before');
  if (webContents.isLoading()) await once(webContents, 'did-stop-loading');
  // Listens for `did-navigate` too, so that the comparison below shows that a refused load doesn't
  // emit it.
  const heard: string[] = [];
  for (const event of ['did-start-navigation', 'did-navigate', 'did-stop-loading'] as const) {
    webContents.on(event as 'did-stop-loading', () => heard.push(event));
  }
  // Listens before the load starts, since the event could otherwise pass unheard before the
  // rejection is handled.
  const stopped = once(webContents, 'did-stop-loading');
  await assert.rejects(webContents.loadURL(url), { code: 'ERR_CERT_AUTHORITY_INVALID' });
  await stopped;
  // The page now shows an error page, which a reload replaces.
  assert.deepEqual(heard, ['did-start-navigation', 'did-stop-loading']);
  assert.equal(webContents.getURL(), url);
  assert.doesNotMatch(await webContents.executeJavaScript('document.body.innerText'), /before/);
  assert.equal(webContents.navigationHistory.length(), 3);
  isTaken = true;
  webContents.reload();
  await once(webContents, 'did-finish-load');
  assert.equal(webContents.getTitle(), `good.test:${port}`);
  isTaken = false;

  // With a test authority, the shell goes by the error of its own connection instead of
  // Chromium's. That finds good.test valid, so the load succeeds although the handler would now
  // refuse.
  testAuthorities.push(certificate.cert);
  await webContents.loadURL(url);
  told.length = 0;
  // The authority is known now, so what remains wrong is the name: the certificate is for
  // good.test only.
  await assert.rejects(webContents.loadURL(`https://other.test:${port}/`));
  assert.equal(told[0]?.[1], 'net::ERR_CERT_COMMON_NAME_INVALID');
});

test("the application's requests accept the certificates that Chromium accepts", async () => {
  const authority = makeCertificate({ names: ['authority'] });
  writeFileSync(join(userData, 'authority.pem'), authority.cert);
  // The shell loads the full list of authorities once, at the first certificate with an issuer
  // other than itself. The earlier ones were self-signed, so this setting still comes in time.
  process.env.SSL_CERT_FILE = join(userData, 'authority.pem');
  const vouchedFor = makeCertificate({ names: ['vouched.test'], issuer: authority });
  const ask = (host: string) => session.fromPartition('own').fetch(`https://${host}:${port}/`);
  server.setSecureContext(vouchedFor);
  assert.equal((await ask('vouched.test')).status, 200);
  // Nobody vouches for this certificate, but its key is in the switch set above.
  server.setSecureContext(allowed);
  assert.equal((await ask('allowed.test')).status, 200);
  server.setSecureContext(makeCertificate({ names: ['stranger.test'] }));
  await assert.rejects(ask('stranger.test'), { message: 'net::ERR_CERT_AUTHORITY_INVALID' });
});

test('a session remembers the decision about a certificate', async () => {
  const own = session.fromPartition('verdicts');
  // 0 accepts and -2 refuses. The second fetch succeeds only if the first decision still holds.
  for (const verdict of [0, -2]) {
    own.setCertificateVerifyProc((_request, answer) => answer(verdict));
    assert.equal((await own.fetch(`https://127.0.0.1:${port}/`)).status, 200);
    // Makes the next fetch shake hands again instead of using the open connection.
    await own.closeAllConnections();
  }
});
