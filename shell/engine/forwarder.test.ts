/*
 * Sends broken SOCKS requests to a forwarder, then a valid one through the same forwarder to a
 * local server, whose answer shows that it still works.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { Forwarder } from './forwarder.ts';

const forwarder = new Forwarder();
const server = createServer((client) => client.end('reached'));
after(() => {
  forwarder.closeAllConnections();
  server.close();
});

const GREETING = [5, 1, 0];
/**
 * Here 5, 1, 0 mean version, connect and a reserved byte, unlike in the greeting. The port goes
 * high byte first: 8080 becomes 31, 144.
 */
const toName = (name: string, port: number) => [
  ...[5, 1, 0, 3, name.length, ...Buffer.from(name)],
  ...[port >> 8, port & 255],
];

test('a client that sends nonsense, too much or too little loses only its own connection', async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const way = await forwarder.listen();
  const say = async (parts: number[][], stays = false) => {
    const client = connect(way, '127.0.0.1');
    for (const part of parts) {
      client.write(Buffer.from(part));
      await new Promise(setImmediate);
    }
    // Ending a broken request stops the forwarder's wait for more bytes. The valid one stays open,
    // as the forwarder drops the upstream once its client closes.
    if (!stays) client.end();
    client.on('error', () => {});
    return buffer(client).catch(() => Buffer.alloc(0));
  };
  const nonsense = [
    [[5]],
    [[5, 1]],
    [[4, 1, 0]],
    [GREETING, [5]],
    [GREETING, [5, 1, 0, 3, 200, 1]],
  ];
  for (const parts of nonsense) await say(parts);
  await say([[...Buffer.from('GET / HTTP/1.1\r\n\r\n')]]);

  // A name that ends in .test leads to this computer, and the request may arrive byte by byte.
  const request = [...GREETING, ...toName('any.test', port)].map((byte) => [byte]);
  // The forwarder's SOCKS replies precede the server's text, so only the end is matched.
  assert.match((await say(request, true)).toString('latin1'), /reached$/);
});
