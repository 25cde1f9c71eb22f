/*
 * Times the store on files in a temporary folder, which is deleted even if a measurement fails.
 * Each measurement runs its rounds one after the other, waits for the result of each, and logs the
 * median and the slowest.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { StorageManager } from './storageManager.ts';

const ROUNDS = 10;

/** Measures updates of a store with one megabyte, and a burst of small updates. */
export async function bench(): Promise<void> {
  const dir = mkdtempSync(join(tmpdir(), 'store-bench-'));
  try {
    const large = new StorageManager({ storagePath: join(dir, 'large.json') });
    const keys = Array.from({ length: 1000 }, (_, i) => [`key${i}`, 'x'.repeat(1000)]);
    await large.updateItems(Object.fromEntries(keys));
    // Although only `key0` changes, each round parses and rewrites the whole file.
    await measure('store: one update at 1 MB', (i) => large.updateItems({ key0: `${i}` }));
    await measure('store: one synchronous read at 1 MB', () => large.getItemsSync());

    const small = new StorageManager({ storagePath: join(dir, 'small.json') });
    // The calls start together but are saved in turn, so a round takes as long as 500 complete
    // saves.
    await measure('store: a burst of 500 updates', (round) =>
      Promise.all(
        Array.from({ length: 500 }, (_, i) => small.updateItems({ [`key${i}`]: `${round}` })),
      ),
    );
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
}

async function measure(name: string, run: (round: number) => unknown): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await run(round);
    times.push(performance.now() - start);
  }
  times.sort((a, b) => a - b);
  // With ten sorted times this takes index 5, the sixth. `ROUNDS` must stay even, as an index of
  // 4.5 would give undefined.
  const [median, worst] = [times[ROUNDS / 2]!, times.at(-1)!];
  console.log(`${name}: ${median.toFixed(1)} ms (worst of ${ROUNDS}: ${worst.toFixed(1)} ms)`);
}
