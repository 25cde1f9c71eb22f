/*
 * Times fetches from a page to a local server, first without hooks and then with more and more of
 * them. Hooks stay in place once set, so the order of the measurements matters, and the cost of a
 * hook is the difference from an earlier result.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { session, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';

const REQUESTS = 500;

/** Measures what the hooks of `webRequest` add to each request of a page. */
export async function bench(): Promise<void> {
  const { stop } = await startShell();
  const server = createServer((_request, response) => response.end('An answer'));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const { webRequest } = session.fromPartition('bench');
  const { webContents } = new WebContentsView({ webPreferences: { partition: 'bench' } });
  await webContents.loadURL(`http://127.0.0.1:${port}/`);

  // The page runs the requests one after another and times them itself, so starting the script
  // isn't counted. If 500 take 1000 ms, it prints 2.00.
  const measure = async (name: string) => {
    const took: number = await webContents.executeJavaScript(`(async () => {
      const start = performance.now();
      for (let n = 0; n < ${REQUESTS}; n++) await (await fetch('/' + n)).text();
      return performance.now() - start;
    })()`);
    console.log(`  ${name.padEnd(32)} ${(took / REQUESTS).toFixed(2).padStart(6)} ms`);
  };
  await measure('a request to warm up');
  await measure('a request without hooks');
  webRequest.onBeforeRequest((_details, answer) => answer({}));
  await measure('with onBeforeRequest');
  webRequest.onBeforeSendHeaders(({ requestHeaders }, answer) => answer({ requestHeaders }));
  webRequest.onHeadersReceived((_details, answer) => answer({}));
  await measure('with all hooks');

  await stop();
  server.close().closeAllConnections();
}
