/*
 * Loads pages from one plain and two secure local servers and checks the security state that
 * guests report, the exceptions for refused certificates and the clearing of site data. The
 * engine's switches are set while the module loads, because they must be in place before the shell
 * starts. All guests use the same partition and so share a session, which is what lets one guest's
 * exception affect another. Each test closes its guests, as an exception lasts as long as its
 * guest.
 */
import assert from 'node:assert/strict';
import { createHash, X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { switches, testAuthorities } from '../../../shell/testing/index.ts';
import { type Certificate, makeCertificate } from '../../../test/certificates.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import {
  findGuestSecurity,
  type GuestSecurity,
  trackGuestSecurityState,
  type WebviewSecurityState,
} from './securityState.ts';

/**
 * The name strict.test is also in the expired certificate, so that one host can be visited first
 * with a good certificate and then with a refused one.
 */
const good = makeCertificate({ names: ['good.test', 'strict.test'] });
// The engine trusts the system's authorities, and the keys that are named when it starts.
const { publicKey } = new X509Certificate(good.cert);
/**
 * The switch takes the SHA-256 hash of the public key in DER form, not that of the whole
 * certificate.
 */
const keyHash = createHash('sha256').update(publicKey.export({ type: 'spki', format: 'der' }));
switches.set('ignore-certificate-errors-spki-list', keyHash.digest('base64'));
// By default the engine loads the mixed content of secure pages over HTTPS.
switches.set('disable-features', 'AutoupgradeMixedContent');
// The engine blocks scripts over plain HTTP on secure pages by default, and the test of active
// mixed content needs one to be requested.
switches.set('allow-running-insecure-content', '');
/**
 * Called twice: the second certificate has the same names, but must differ from the first, as an
 * exception holds for one fingerprint only.
 */
function expired(): Certificate {
  const certificate = makeCertificate({ names: ['old.test', 'strict.test'], days: -1 });
  // Otherwise the unknown authority would count before the other error.
  testAuthorities.push(certificate.cert);
  return certificate;
}

const plainServer = createServer((_request, response) => response.end('<title>Plain</title>'));
const goodServer = createSecureServer(good, ({ headers }, response) => {
  // Only this server sends the header. It counts for the host name on all ports, so it also covers
  // the server with the expired certificate.
  if (headers.host?.startsWith('strict.')) {
    response.setHeader('strict-transport-security', 'max-age=1000');
  }
  response.setHeader('content-type', 'text/html').end('<title>Good</title>');
});
const oldServer = createSecureServer(expired(), (_request, response) =>
  response.end('<title>Old</title>'),
);
const servers = [plainServer, goodServer, oldServer];
let stop: () => Promise<void>;

before(async () => {
  ({ stop } = await startShell());
  for (const server of servers) await once(server.listen(0, '127.0.0.1'), 'listening');
});
after(async () => {
  // The engine may keep connections open for reuse, and `close` alone would wait for those in use.
  for (const server of servers) server.close().closeAllConnections();
  await stop();
});

/**
 * Addresses end in a slash when no path is given. `load` compares them with the reported address,
 * and the last test cuts the slash off to get an origin.
 */
const at = (server: typeof plainServer | typeof goodServer, host: string, path = '') =>
  `http${server === plainServer ? '' : 's'}://${host}:${(server.address() as AddressInfo).port}/${path}`;

class Guest {
  readonly states: WebviewSecurityState[] = [];
  readonly contents: WebContents;
  readonly security: GuestSecurity;

  constructor(partition = 'guests') {
    this.contents = new WebContentsView({ webPreferences: { partition } }).webContents;
    trackGuestSecurityState(this.contents, {
      onChange: (state) => this.states.push(state),
    });
    this.security = findGuestSecurity(this.contents)!;
  }

  /** The security state after the load, and whether the load succeeded. */
  async load(url: string): Promise<[level: string, error: string | undefined]> {
    // A refused certificate makes the load fail, but the state it leaves is just what the tests
    // want to see.
    await this.contents.loadURL(url).catch(() => {});
    const { level, certificateError } = await this.until(({ url: shown }) => shown === url);
    return [level, certificateError];
  }

  /**
   * Reads the state anew at each try and resolves with the state that matched, so callers can
   * check its other fields.
   */
  until(isWanted: (state: WebviewSecurityState) => boolean) {
    const { security } = this;
    return until('the wanted state', () => isWanted(security.state) && security.state);
  }
}

test('a page is as safe as its own connection and those of what it loads', async (t) => {
  const guest = new Guest();
  t.after(() => guest.contents.close());
  assert.deepEqual(await guest.load(at(plainServer, 'plain.test')), ['insecure', undefined]);
  assert.deepEqual(await guest.load(at(plainServer, 'localhost')), ['neutral', undefined]);
  assert.deepEqual(await guest.load(at(goodServer, 'good.test')), ['secure', undefined]);
  const { subjectName, issuer, validFromMs, validToMs, protocol } =
    guest.security.state.certificate!;
  // The certificate is self-signed, so its issuer is its own subject.
  assert.deepEqual([subjectName, issuer, protocol], ['good.test', 'good.test', 'TLS 1.3']);
  assert.ok(validFromMs <= Date.now() && validToMs > Date.now());

  const add = (tag: string, source: string) =>
    guest.contents.executeJavaScript(
      `void document.body.append(Object.assign(document.createElement('${tag}'), { src: '${source}' }))`,
    );
  // The picture comes before the script, so that the same page is seen to go from secure to
  // insecure and then to dangerous.
  await add('img', at(plainServer, 'plain.test', 'picture'));
  assert.equal(
    (await guest.until(({ mixedContent }) => mixedContent === 'passive')).level,
    'insecure',
  );
  await add('script', at(plainServer, 'plain.test', 'script'));
  assert.equal(
    (await guest.until(({ mixedContent }) => mixedContent === 'active')).level,
    'dangerous',
  );
});

test('a user can let a refused certificate pass in one guest, but not for others', async (t) => {
  const [guest, sibling] = [new Guest(), new Guest()];
  // The other guest is closed within the test, as its end is part of what is checked.
  t.after(() => sibling.contents.close());
  const url = at(oldServer, 'old.test');
  const outdated = ['dangerous', 'net::ERR_CERT_DATE_INVALID'];
  // Nothing has been refused yet, so there is no certificate to let pass.
  assert.equal(guest.security.allowCertificate(url), false);
  assert.deepEqual(await guest.load(url), outdated);
  assert.notEqual(guest.contents.getTitle(), 'Old');
  // Exceptions go by host and port, so the same name on the other server's port has no refused
  // certificate.
  assert.equal(guest.security.allowCertificate(at(goodServer, 'old.test')), false);
  assert.equal(guest.security.allowCertificate(url), true);
  // The page now loads, as its title shows, but the exception doesn't make it count as safe: level
  // and error stay the same.
  assert.deepEqual(await guest.load(url), outdated);
  assert.equal(guest.contents.getTitle(), 'Old');
  // The sibling's request is paused and failed before it is sent. Otherwise it could use a
  // connection that the guest's exception has opened.
  await assert.rejects(sibling.contents.loadURL(url), /ERR_BLOCKED_BY_CLIENT/);

  // The exception is for the old fingerprint. Open connections are closed, so that the next load
  // has to see the new certificate.
  oldServer.setSecureContext(expired());
  oldServer.closeAllConnections();
  await assert.rejects(guest.contents.loadURL(url), /ERR_CERT_/);
  const gone = once(guest.contents, 'destroyed');
  guest.contents.close();
  await gone;
  // With the guest gone its exception no longer holds back the sibling, which now gets the
  // engine's own certificate error instead of a blocked request.
  await assert.rejects(sibling.contents.loadURL(url), /ERR_CERT_/);
});

test('the certificate of a host with HSTS can’t be let pass', async (t) => {
  const guest = new Guest();
  t.after(() => guest.contents.close());
  // This load must come first, since its response is what tells the session about the host's HSTS.
  assert.deepEqual(await guest.load(at(goodServer, 'strict.test')), ['secure', undefined]);
  const url = at(oldServer, 'strict.test');
  assert.deepEqual(await guest.load(url), ['dangerous', 'net::ERR_CERT_DATE_INVALID']);
  // The same error could be let pass for old.test; here the host's HSTS alone makes it final.
  assert.equal(guest.security.allowCertificate(url), false);
});

test('site data is cleared for the guest’s exact origin only', async (t) => {
  const guest = new Guest();
  t.after(() => guest.contents.close());
  const url = at(plainServer, 'plain.test');
  await guest.load(url);
  // Runs the change first, then joins the cookies and the number of stored items: the cookie "a=1"
  // and one item give "a=11".
  const stored = (change = '') =>
    guest.contents.executeJavaScript(`${change}; document.cookie + localStorage.length`);
  assert.equal(await stored('document.cookie = "a=1"; localStorage.a = 1'), 'a=11');
  const origin = url.slice(0, -1);
  // Each of these misses the exact origin: by a trailing slash, by capitals, by another host, or
  // by naming none. The data must survive them all.
  for (const wrong of [url, origin.toUpperCase(), at(plainServer, 'other.test').slice(0, -1), '']) {
    assert.equal(await guest.security.clearSiteData(wrong), false, wrong);
  }
  assert.equal(await stored(), 'a=11');
  assert.equal(await guest.security.clearSiteData(origin), true);
  // The engine tells a running page a moment later.
  await until('no data', async () => (await stored()) === '0');
});
