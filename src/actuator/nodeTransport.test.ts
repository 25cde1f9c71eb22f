/*
 * Exercises the transport to the language server over real local sockets: which certificates it
 * trusts, how its HTTP/2 session is shared and ended, and what becomes of calls when a connection
 * idles, closes or stays silent. Calls that reach the helper server are mostly expected to fail
 * with 'refused', which proves that they got there and back. Mocked timers and clocks stand in for
 * long waits. Where a test replaces a built-in function, it does so before any connection is
 * opened.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import http2 from 'node:http2';
import { syncBuiltinESMExports } from 'node:module';
import { type AddressInfo, connect, createServer as createTcpServer } from 'node:net';
import { afterEach, type TestContext, test } from 'node:test';
import { createServer } from 'node:tls';
import { createClient } from '@connectrpc/connect';
import { cleanUp, serve } from '../../test/actuator.ts';
import { makeCertificate } from '../../test/certificates.ts';
import { createPinnedConnection, nodeTransportFactory } from './nodeTransport.ts';
import { ActuatorService } from './proto/gen/actuator_pb.js';

afterEach(cleanUp);

test('only a server with a pinned certificate gets any data after the handshake', async () => {
  const expired = makeCertificate({ days: -1 });
  const elsewhere = makeCertificate({ address: '127.0.0.2' });
  const pinnedCertsPem = [expired.cert, elsewhere.cert];
  const refused = 'TLS verification failed:';
  // Pinning makes up for an expired certificate but not for one issued to another address. The
  // second row is just as expired as the first but not pinned, so it is refused; the third is
  // valid in time and merely unknown.
  for (const [presented, expected] of [
    [expired, 'accepted the pinned LS certificate despite CERT_HAS_EXPIRED'],
    [
      makeCertificate({ days: -1 }),
      `${refused} CERT_HAS_EXPIRED and the certificate is not the pinned LS certificate`,
    ],
    [makeCertificate(), `${refused} DEPTH_ZERO_SELF_SIGNED_CERT`],
    [elsewhere, `${refused} ERR_TLS_CERT_ALTNAME_INVALID`],
  ] as const) {
    const server = createServer({ ...presented, ALPNProtocols: ['h2'] }).listen(0, '127.0.0.1');
    await once(server.unref(), 'listening');
    const log: string[] = [];
    const transports = nodeTransportFactory({
      getPort: () => (server.address() as AddressInfo).port,
      getCsrfToken: () => 'secret',
      pinnedCertsPem,
      log: (line) => log.push(line),
    });
    let received = '';
    // Keeps the first data that arrives and then hangs up, so the call fails even where the
    // certificate was accepted. Latin-1 turns each byte into one character, which lets the HTTP/2
    // preface be compared as text.
    server.on('secureConnection', (socket) => {
      socket.on('data', (chunk) => {
        received += chunk.toString('latin1');
        socket.destroy();
      });
    });
    const call = createClient(ActuatorService, transports()).update({}, { timeoutMs: 2000 });
    // The handler for the rejection is attached before the waits below; otherwise the call could
    // fail unhandled in the meantime.
    const failed = assert.rejects(call);
    const [connection] = await once(server, 'connection');
    // Only after the connection has closed is it certain that no more data can come, so an empty
    // `received` means something.
    await once(connection, 'close');
    await failed;
    assert.deepEqual(log, [`[ActuatorTransport] ${expected}`]);
    assert.equal(received.startsWith('PRI * HTTP/2.0'), presented === expired);
    if (presented !== expired) assert.equal(received, '');
    transports.close();
    server.close();
  }
});

test('transports for one port share a session, which another port or a close ends', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const [first, second] = [await serve(), await serve()];
  let { port } = first;
  let csrf = 'wrong';
  const transports = nodeTransportFactory({
    getPort: () => port,
    getCsrfToken: () => csrf,
    pinnedCertsPem: [first.certificate.cert],
  });
  const subscribe = async () => {
    const stream = createClient(ActuatorService, transports()).subscribe({});
    return stream[Symbol.asyncIterator]();
  };
  await assert.rejects((await subscribe()).next(), { rawMessage: 'wrong CSRF token' });
  // The token is read for each request, so the new one takes effect without a new session: the
  // refused call and both streams share one.
  csrf = 'admin-token';
  const streams = [await subscribe(), await subscribe()];
  for (const stream of streams) await stream.next();
  assert.equal(first.sessions.size, 1);

  // The port is checked before the old session is ended, so a bad port throws and leaves the two
  // streams running.
  for (const wrong of [0, 65_536, 1.5]) {
    port = wrong;
    assert.throws(transports, { message: `invalid language server port: ${wrong}` });
  }
  port = second.port;
  // These reads must be pending before `subscribe` asks for a transport, since that call ends the
  // old session and both streams with it.
  const ended = streams.map((stream) =>
    assert.rejects(stream.next(), /language server port changed/),
  );
  const moved = await subscribe();
  await Promise.all(ended);
  await moved.next();
  const closed = assert.rejects(moved.next(), /actuator transport closed/);
  transports.close();
  await closed;
  // No ping goes to the ended connection: it would throw outside of every call.
  t.mock.timers.tick(20_000);
  // After a close the factory is still usable: the next transport opens a new session.
  await (await subscribe()).next();
  transports.close();
});

test('a connection that closes while it is pinged holds up no later call', async (t) => {
  const server = await serve();
  let isClosing = false;
  // A relay that can be told to hang up on the client's next data instead of passing it on.
  const way = createTcpServer((client) => {
    const onward = connect(server.port, '127.0.0.1');
    // Either socket may fail when the other side goes away; without a listener that error would
    // end the process.
    for (const socket of [client, onward]) socket.on('error', () => {});
    client.on('data', (chunk) => (isClosing ? client.end() : onward.write(chunk)));
    client.on('close', () => onward.destroy());
    onward.pipe(client);
  }).listen(0, '127.0.0.1');
  await once(way, 'listening');
  const transports = nodeTransportFactory({
    getPort: () => (way.address() as AddressInfo).port,
    getCsrfToken: () => 'admin-token',
    pinnedCertsPem: [server.certificate.cert],
  });
  t.after(() => {
    transports.close();
    way.close();
  });
  const answered = { rawMessage: 'refused' };
  const call = () => createClient(ActuatorService, transports()).update({});
  await assert.rejects(call(), answered);
  // The real function is kept because the mock calls it. The mock reads `sleptMs` each time, so
  // raising it moves the clock on.
  const { now } = Date;
  let sleptMs = 60_000;
  t.mock.method(Date, 'now', () => now() + sleptMs);
  // The clock has jumped 60 s, past the ping interval of 15 s, so the next call first pings the
  // connection. The relay answers that with a hang-up, and the call must fail rather than wait.
  isClosing = true;
  await assert.rejects(call());
  isClosing = false;
  // Makes two calls, at 60 s and 120 s. The first needs a new connection, and the second finds
  // that one idle for a minute and checks it again.
  for (; sleptMs < 180_000; sleptMs += 60_000) await assert.rejects(call(), answered);
});

test('a TLS handshake without an answer times out, and an idle connection does not', async (t) => {
  const mute = createTcpServer().listen(0, '127.0.0.1');
  t.after(() => mute.close());
  await once(mute, 'listening');
  const { port, certificate } = await serve();
  const open = (port: number) =>
    createPinnedConnection('127.0.0.1', port, [certificate.cert], () => {});
  const stuck = open((mute.address() as AddressInfo).port);
  // The socket's timeout equals `pingTimeoutMs`. The event is emitted by hand to save the 10 s,
  // and `once` rejects with the error that the socket is destroyed with.
  assert.equal(stuck.timeout, 10_000);
  stuck.emit('timeout');
  await assert.rejects(once(stuck, 'secureConnect'), { message: 'TLS handshake timed out' });
  const idle = open(port);
  await once(idle, 'secureConnect');
  assert.equal(idle.timeout, 0);
  idle.destroy();
});

/** A transport, and the connections that it opens. */
async function follow(t: TestContext) {
  const { port, certificate, sessions } = await serve();
  // The mock calls the real `connect` and records its results. Modules that import it by name see
  // the mock only after the exports are synced, and the same holds for the restored function at
  // the end.
  const { mock } = t.mock.method(http2, 'connect');
  syncBuiltinESMExports();
  const transports = nodeTransportFactory({
    getPort: () => port,
    getCsrfToken: () => 'admin-token',
    pinnedCertsPem: [certificate.cert],
  });
  t.after(() => {
    transports.close();
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const call = () => createClient(ActuatorService, transports()).update({});
  return { call, sessions, connections: () => mock.calls.map(({ result }) => result) };
}
const answered = { rawMessage: 'refused' };

test('a connection that was idle for long serves the next call', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const { call, connections } = await follow(t);
  await assert.rejects(call(), answered);
  // `setImmediate` isn't mocked, so these turns let the first call finish its work on the socket
  // before time moves on.
  for (let i = 0; i < 10; i++) await new Promise(setImmediate);
  t.mock.timers.tick(899_999);
  const [connection] = connections();
  assert.ok(connection);
  // The call first checks the connection by a ping.
  const ping = t.mock.method(connection, 'ping');
  const late = call();
  // Awaiting in microtasks gives the event loop no turn, so the ping's answer can't arrive before
  // the clock ticks. The last millisecond, which completes 15 minutes, thus passes while the check
  // is under way.
  for (let i = 0; i < 1000 && ping.mock.callCount() === 0; i++) await undefined;
  t.mock.timers.tick(1);
  await assert.rejects(late, answered);
});

test('a call at the moment when the server ends an idle connection gets a new one', async (t) => {
  const { call, sessions, connections } = await follow(t);
  await assert.rejects(call(), answered);
  const [connection] = connections();
  assert.ok(connection);
  // The listener is set before the server closes its sessions, and the next call follows right
  // after the event, when the old connection can't take new streams.
  const saidGoodbye = once(connection, 'goaway');
  for (const session of sessions) session.close();
  await saidGoodbye;
  await assert.rejects(call(), answered);
  assert.equal(connections().length, 2);
});

test('a call whose stream the server closes without an answer fails at once', async () => {
  const certificate = makeCertificate();
  const server = http2.createSecureServer(certificate).listen(0, '127.0.0.1');
  await once(server.unref(), 'listening');
  // Closes without an error code and without headers. The call must fail with the transport's own
  // message; a wait until the 5 s timeout would give another one.
  server.on('stream', (stream) => stream.close());
  const transports = nodeTransportFactory({
    getPort: () => (server.address() as AddressInfo).port,
    getCsrfToken: () => 'secret',
    pinnedCertsPem: [certificate.cert],
  });
  const call = createClient(ActuatorService, transports()).fulfill({}, { timeoutMs: 5000 });
  await assert.rejects(call, { rawMessage: 'The language server did not answer' });
  transports.close();
  server.close();
});
