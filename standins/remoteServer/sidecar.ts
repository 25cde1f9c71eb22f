/*
 * Serves a few fixed paths on a free local port, so that a caller can see how its requests arrive:
 * as a redirect, as a page that reports its own address to its parent, or as an echo.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

const PAGE =
  '<!doctype html><script>parent.postMessage(location.pathname + location.search, "*")</script>';

/** Runs the web server of a sidecar, and describes it as the language server's list does. */
export async function startSidecar<Sidecar extends object>(
  sidecar: Sidecar,
): Promise<Sidecar & { baseUrl: string }> {
  const server = createServer(async (request, response) => {
    const { method, url = '', headers } = request;
    if (url === '/moved') {
      response.writeHead(302, { location: `http://localhost:${port}/page?moved` }).end();
    } else if (url.startsWith('/page')) {
      // `/silent` matches no branch, so its request stays open without an answer.
      response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE);
    } else if (url !== '/silent') {
      response.end(`${method} ${url} ${headers['x-own']} ${await text(request)}`);
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // The handler reads `port` only when a request arrives.
  const { port } = server.address() as AddressInfo;
  return { ...sidecar, baseUrl: `http://localhost:${port}/?token=a` };
}
