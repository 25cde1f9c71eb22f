import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TunnelServer } from '../../../standins/phone/tunnelServer.ts';
import {
  readClientFrame,
  serverFrame,
  upgradeResponse,
  WebSocketPeer,
} from '../../../standins/phone/webSocketPeer.ts';
import {
  type CableWebSocketCallbacks,
  connectCableWebSocket,
  webSocketAccept,
} from './tunnelSocket.ts';

const limit = { timeout: 20_000 };
const url = 'wss://cable.ua5v.com/cable/connect/010203/ff?x=1';
const path = '/cable/connect/010203/ff?x=1';
const text = (words: string) => serverFrame(0x81, Buffer.from(words));
const goodbye = serverFrame(0x88, Buffer.alloc(0));

/** Connects and records the callbacks, up to the one that ends the connection. */
async function eventsOf(
  tunnel: TunnelServer,
  target = url,
  onOpen: CableWebSocketCallbacks['onOpen'] = () => {},
): Promise<string[]> {
  const events: string[] = [];
  const { promise: ended, resolve: end } = Promise.withResolvers<string>();
  const callbacks: CableWebSocketCallbacks = {
    onOpen(connection) {
      onOpen(connection);
      events.push('open');
    },
    onMessage: (message) => events.push(message.toString()),
    onClose: () => end('close'),
    onError: (error) => end(error.message),
  };
  connectCableWebSocket(target, callbacks, tunnel.request);
  const last = await ended;
  return [...events, last];
}

test('the accept value is that of the standard', () => {
  assert.equal(webSocketAccept('dGhlIHNhbXBsZSBub25jZQ=='), 's3pPLMBiTxaQ9kYGzzhZRbK+xOo=');
});

test('only a tunnel server that speaks the subprotocol is accepted', limit, async () => {
  await using tunnel = await TunnelServer.start();
  const refused = (header: string) =>
    `Invalid or missing Sec-WebSocket-Protocol from tunnel: "${header}"`;
  const answers: [Parameters<typeof upgradeResponse>[1], string[]][] = [
    [{ accept: 'AAAA' }, ['Invalid Sec-WebSocket-Accept from tunnel']],
    [{ protocol: '' }, [refused('')]],
    [{ protocol: 'fido.cable, chat' }, [refused('fido.cable, chat')]],
    [
      { protocol: 'fido.cable\r\nSec-WebSocket-Protocol: fido.cable' },
      [refused('fido.cable,fido.cable')],
    ],
    [{ protocol: ' ,fido.cable' }, ['open', 'first', 'second', 'close']],
  ];
  for (const [answer, events] of answers) {
    tunnel.await(path, (request, socket) => {
      // Sent in one piece, so that the messages arrive together with the upgrade response.
      const messages = Buffer.concat([text('first'), text('second'), goodbye, text('third')]);
      socket.write(Buffer.concat([Buffer.from(upgradeResponse(request, answer)), messages]));
    });
    assert.deepEqual(await eventsOf(tunnel), events);
  }
  const elsewhere = await eventsOf(tunnel, 'wss://cable.ua5v.com/nowhere');
  assert.deepEqual(elsewhere, ['caBLEv2 tunnel server returned HTTP 404']);
  const [distrust] = await eventsOf(tunnel, 'wss://cable.example.com/');
  assert.match(distrust!, /does not match certificate/);
});

test('the tunnel request has the headers of the standard and no others', limit, async () => {
  await using tunnel = await TunnelServer.start();
  let headers: string[] = [];
  tunnel.await(path, (request, socket) => {
    headers = request.rawHeaders;
    socket.end(upgradeResponse(request));
  });
  assert.deepEqual(await eventsOf(tunnel), ['open', 'close']);
  const key = headers[headers.indexOf('Sec-WebSocket-Key') + 1]!;
  assert.equal(Buffer.from(key, 'base64').length, 16);
  const expected = [
    ['Host', 'cable.ua5v.com'],
    ['Upgrade', 'websocket'],
    ['Connection', 'Upgrade'],
    ['Sec-WebSocket-Key', key],
    ['Sec-WebSocket-Version', '13'],
    ['Sec-WebSocket-Protocol', 'fido.cable'],
  ];
  assert.deepEqual(headers, expected.flat());
});

test('a ping is answered', limit, async () => {
  await using tunnel = await TunnelServer.start();
  const pong = Promise.withResolvers<Buffer>();
  tunnel.await(path, (request, socket) => {
    socket.write(upgradeResponse(request));
    socket.write(serverFrame(0x89, Buffer.from('here?')));
    socket.once('data', (frame) => {
      pong.resolve(frame);
      socket.end(goodbye);
    });
  });
  assert.deepEqual(await eventsOf(tunnel), ['open', 'close']);
  const { head, payload } = readClientFrame(await pong.promise)!;
  assert.deepEqual([head, payload.toString()], [0x8a, 'here?']);
});

test('a tunnel server that sends without end is cut off', limit, async () => {
  await using tunnel = await TunnelServer.start();
  const answered = Promise.withResolvers<number>();
  tunnel.await(path, (request, socket) => {
    let size = 0;
    socket.on('data', (frames) => {
      size += frames.length;
    });
    socket.on('close', () => answered.resolve(size));
    const pings = Buffer.concat(Array(10_000).fill(serverFrame(0x89, Buffer.alloc(125))));
    socket.write(upgradeResponse(request));
    for (let i = 0; i < 10; i++) socket.write(pings);
  });
  assert.deepEqual(await eventsOf(tunnel), ['open', 'The tunnel server sends too much']);
  // Answers to all pings would be larger still.
  assert.ok((await answered.promise) < 100_000);
});

test('messages before a close arrive, and nothing is reported after it', limit, async () => {
  await using tunnel = await TunnelServer.start();
  const arrived = Promise.withResolvers<WebSocketPeer>();
  tunnel.await(path, (request, socket) => arrived.resolve(new WebSocketPeer(request, socket)));
  const lastWords = Buffer.alloc(1_000_000, 'bye');
  const fail = () => assert.fail('reported after the end');
  const attempt = connectCableWebSocket(
    url,
    {
      onOpen(connection) {
        connection.send(lastWords);
        connection.close();
        connection.send(Buffer.from('too late'));
        attempt.abort();
      },
      onMessage: fail,
      onClose: fail,
      onError: fail,
    },
    tunnel.request,
  );
  const peer = await arrived.promise;
  assert.ok(lastWords.equals((await peer.receive())!));
  assert.equal(await peer.receive(), undefined);
  assert.ok(peer.closedByClient);
});
