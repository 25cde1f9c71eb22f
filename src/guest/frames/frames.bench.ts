import { createServer } from 'node:http';
import { WebContentsView } from 'electron';
import { playAllHosts } from '../../../test/allHosts.ts';
import { startShell } from '../../../test/shell.ts';
import { GuestFrameBridgeController } from './guestFrameBridge.ts';

const FRAMES = 50;
const SITES = 10;

/** Measures how long it takes to list many frames of other sites, and to run code in one. */
export async function bench(): Promise<void> {
  const { stop } = await startShell();
  const server = createServer(({ url }, response) => {
    response.setHeader('content-type', 'text/html');
    const frame = (_: unknown, index: number) =>
      `<iframe src="http://site${index % SITES}.test/" width="20" height="10"></iframe>`;
    response.end(url === '/all' ? Array.from({ length: FRAMES }, frame).join('') : '');
  });
  const hosts = await playAllHosts(server);
  const guest = new WebContentsView({ webPreferences: { partition: 'frames' } }).webContents;
  await hosts.lead(guest.session);
  await guest.loadURL('http://top.test/all');

  const bridge = new GuestFrameBridgeController();
  const measure = async (name: string, work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    console.log(`  ${name}`.padEnd(40), `${(performance.now() - start).toFixed(1).padStart(6)} ms`);
  };
  await measure(`${FRAMES} frames, first listing`, () => bridge.listFrames(guest));
  await measure(`${FRAMES} frames, second listing`, () => bridge.listFrames(guest));
  const { frames } = await bridge.listFrames(guest);
  const run = () => bridge.executeInFrameIsolatedWorld(guest, frames[0]?.frameId, 'location.href');
  await measure('code in a frame, first run', run);
  await measure('code in a frame, second run', run);
  guest.close();
  hosts.close();
  await stop();
}
