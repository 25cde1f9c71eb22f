import { once } from 'node:events';
import { createServer } from 'node:net';

/** A port that nobody listens on at this moment. */
export async function getFreeLoopbackPort(): Promise<number> {
  const server = createServer().unref();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  await new Promise((resolve) => server.close(resolve));
  if (typeof address === 'object' && address?.port) return address.port;
  throw new Error('Could not get a free loopback port.');
}
