import { randomInt } from 'node:crypto';
import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:net';

/**
 * The range lies below the ephemeral ports, which the system assigns to any program that connects: such a port
 * would often be taken again before ssh has signed in and listens on it.
 */
const FIRST_PORT = 20_000;
const LAST_PORT = 32_000;
const ATTEMPTS = 50;

/**
 * Reserves a random port on which no program listens at the moment. The reservation is a UDP socket with that port's
 * number, which ssh doesn't need. Until it is closed, connects that begin meanwhile get other ports.
 */
export async function reserveLoopbackPort(): Promise<Socket> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const port = randomInt(FIRST_PORT, LAST_PORT);
    const reservation = createSocket('udp4').unref();
    const server = createServer().unref();
    try {
      await once(reservation.bind(port, '127.0.0.1'), 'listening');
      await once(server.listen(port, '127.0.0.1'), 'listening');
      await new Promise((resolve) => server.close(resolve));
      return reservation;
    } catch (error) {
      reservation.close();
      // Windows reserves some ports, which gives EACCES.
      if (!/EADDRINUSE|EACCES/.test(String(error))) throw error;
    }
  }
  throw new Error('Could not get a free loopback port.');
}
