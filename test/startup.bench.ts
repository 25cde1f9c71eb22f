import { Hub } from './hub.ts';

const RUNS = 5;

/** From the start of the application to its first loaded page, by phases. */
export async function bench(): Promise<void> {
  const runs: Record<string, number>[] = [];
  for (let run = 0; run < RUNS; run++) {
    const hub = await Hub.start();
    runs.push(await hub.ask('startupPhases'));
    await hub.quit();
  }
  const phases = Object.keys(runs[0] ?? {});
  for (const phase of phases) {
    const times = runs.map((run) => run[phase] ?? 0).sort((a, b) => a - b);
    const median = times[RUNS >> 1] ?? 0;
    console.log(`  ${phase.padEnd(24)} ${median.toFixed(0).padStart(6)} ms`);
  }
}
