/*
 * Times three things and prints them: stopping agents amid their batches, cutting large
 * accessibility texts, and taking in a long line that arrives in small chunks. The Stop is
 * measured on a test desktop over several rounds, of which the worst counts. The other two need no
 * desktop and are timed once for each size, after the desktops are cleaned up.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { action, cleanUpDesktops, desktop, seen } from '../../test/computer.ts';
import { until } from '../../test/until.ts';
import { SplitLines } from '../util/splitLines.ts';
import { MAX_AX_SNAPSHOT_BYTES } from './limits.ts';
import { MAX_STDOUT_LINE_BYTES } from './scripts/run.ts';
import { truncateSnapshot } from './wire.ts';

const STOPS = 20;

/** Measures how soon a Stop takes effect, and how long the largest trees and script results take. */
export async function bench(): Promise<void> {
  try {
    const { latest, done } = await stopAgents();
    console.log(`computer: last primitive ends ${latest.toFixed(2)} ms after the Stop at most`);
    console.log(`computer: the Stop is reported, answered and lifted in ${done.toFixed(1)} ms`);
  } finally {
    await cleanUpDesktops();
  }
  for (const mib of [1, 8]) {
    // `repeat` drops the fraction of its count: 1 MiB over 44 characters gives 23831 lines, just
    // under the full size.
    const line = 's1:e1 button "Some element of a large page"\n';
    // Joined into one flat string, as a text that was read from a pipe.
    const tree = Buffer.from(line.repeat((mib * 2 ** 20) / line.length)).toString();
    const start = performance.now();
    truncateSnapshot(tree, MAX_AX_SNAPSHOT_BYTES);
    const ms = performance.now() - start;
    console.log(`computer: ${mib} MiB of accessibility text cut in ${ms.toFixed(2)} ms`);
  }
  for (const mib of [1, 2, 4]) {
    const lines = new SplitLines(MAX_STDOUT_LINE_BYTES);
    // Holds no newline, so the line stays unfinished from chunk to chunk; 1 MiB takes 16384
    // pushes.
    const chunk = Buffer.alloc(64, 'x');
    const start = performance.now();
    for (let left = mib * 2 ** 20; left > 0; left -= chunk.length) lines.push(chunk).next();
    const ms = performance.now() - start;
    console.log(`computer: a script's line of ${mib} MiB in small chunks in ${ms.toFixed(1)} ms`);
  }
}

/** Stops three agents in the middle of their batches, again and again. */
async function stopAgents(): Promise<{ latest: number; done: number }> {
  const { surface, registration, request, answer } = await desktop();
  let lastEnd = 0;
  // Each call lasts about a millisecond and notes its end, so `lastEnd` is when the surface last
  // finished something.
  surface.onCall = () =>
    pause(1).finally(() => {
      lastEnd = performance.now();
    });
  const worst = { latest: 0, done: 0 };
  const batch = { ...seen, actions: Array(20).fill(action('AX_SNAPSHOT', { app: 'Notes' })) };
  for (let i = 0; i < STOPS; i++) {
    const ids = ['a', 'b', 'c'].map((agent) => `${agent} ${i}`);
    const before = surface.calls.length;
    for (const id of ids) request(id, batch);
    // At least seven of the round's 60 calls have been made by then, so the Stop falls in the
    // middle of the batches.
    await until('all actions', () => surface.calls.length > before + 6);
    const start = performance.now();
    await registration.stop();
    worst.done = Math.max(worst.done, performance.now() - start);
    await Promise.all(ids.map(answer));
    // Read after all answers are in, so that calls still running at the Stop count. If the last
    // one ended before the Stop, the difference is negative and the old maximum stands.
    worst.latest = Math.max(worst.latest, lastEnd - start);
  }
  return worst;
}
