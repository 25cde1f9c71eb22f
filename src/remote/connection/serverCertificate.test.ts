/*
 * Reads the certificate of a TLS server that adds stray bytes to everything it writes, and checks
 * that the fingerprint is still found and no error goes unhandled.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { Duplex } from 'node:stream';
import { test } from 'node:test';
import { TLSSocket } from 'node:tls';
import { Forwarder } from '../../../shell/testing/index.ts';
import { makeCertificate } from '../../../test/certificates.ts';
import { certFingerprint256 } from '../../util/lsTrust.ts';
import { serverCertificate } from './serverCertificate.ts';

test("a host that sends rubbish after its certificate can't crash the application", async () => {
  const certificate = makeCertificate();
  const host = createServer((socket) => {
    // Stands between the TLS server and the network: received bytes are pushed in below, and each
    // written chunk goes out with rubbish behind it.
    const withRubbish = new Duplex({
      read() {},
      write(chunk, _encoding, done) {
        socket.write(Buffer.concat([chunk, Buffer.from('rubbish')]), done);
      },
    });
    // The client destroys its socket when it is done, and an `error` event without a listener
    // would end the test process.
    socket.on('error', () => {}).on('data', (chunk) => withRubbish.push(chunk));
    new TLSSocket(withRubbish, { isServer: true, ...certificate }).on('error', () => {});
  });
  await once(host.listen(0, '127.0.0.1'), 'listening');
  const { port } = host.address() as AddressInfo;
  const found = await serverCertificate(await new Forwarder().listen(), port);
  host.close();
  assert.equal(found, certFingerprint256(certificate.cert));
});
