import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';

/**
 * The range lies below the ephemeral ports, which the system assigns to any program that connects: such a port
 * would often be taken again before ssh has signed in and listens on it.
 */
const FIRST_PORT = 20_000;
const LAST_PORT = 32_000;
const ATTEMPTS = 50;

/** A random port on which no program listens at the moment. */
export async function getFreeLoopbackPort(): Promise<number> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const port = randomInt(FIRST_PORT, LAST_PORT);
    if (await isFree(port)) return port;
  }
  throw new Error('Could not get a free loopback port.');
}

async function isFree(port: number): Promise<boolean> {
  const server = createServer().unref();
  try {
    await once(server.listen(port, '127.0.0.1'), 'listening');
  } catch (error) {
    // Windows reserves some ports, which gives EACCES.
    if (/EADDRINUSE|EACCES/.test(String(error))) return false;
    throw error;
  }
  await new Promise((resolve) => server.close(resolve));
  return true;
}
