/*
 * Checks how memory is split among pages: 3 KB of process 10 make 3072 bytes, so pages 1 and 2 get
 * 1536 each.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProcessMetric } from 'electron';
import { computeGuestMemoryBytesByWebContentsId } from './guestMemory.ts';

test('pages that share a process share its memory', () => {
  const metric = (pid: number, workingSetSize: number) =>
    ({ pid, memory: { workingSetSize } }) as ProcessMetric;
  const guests = [
    { webContentsId: 1, pid: 10 },
    { webContentsId: 2, pid: 10 },
    { webContentsId: 2, pid: 11 },
    { webContentsId: 3, pid: 11 },
    { webContentsId: 4 },
    { webContentsId: 5, pid: 12 },
  ];
  // Process 11 is listed twice and its last value counts, so page 3 gets 2048 bytes.
  const metrics = [metric(10, 3), metric(11, 1), metric(11, 2), metric(12, Number.NaN)];
  assert.deepEqual(
    [...computeGuestMemoryBytesByWebContentsId(guests, metrics)],
    [
      [1, 1536],
      [2, 1536],
      [3, 2048],
    ],
  );
});
