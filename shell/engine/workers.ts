import { plainSource } from '../plainSource.ts';
import type { Session } from './devtools.ts';

/**
 * Limits the requests of a worker that has started paused, and lets it run. Its session may close afterwards, so the
 * workers that it starts itself have no limit: only an open session would tell of them.
 */
export async function startWorker(worker: Session): Promise<void> {
  const source = plainSource(new URL('bodyLimit.page.ts', import.meta.url));
  const expression = `(() => {${source}\nlimitBodies()})()\n//# sourceURL=shell-internal:limitBodies`;
  await Promise.allSettled([
    worker.send('Runtime.evaluate', { expression }),
    // A service worker whose session closes before this answer stays paused for good.
    worker.send('Runtime.runIfWaitingForDebugger'),
  ]);
}
