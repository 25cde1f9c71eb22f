import { BootstrapRun } from '../../../test/bootstrapRun.ts';
import { RemoteHome } from '../../../test/remoteHome.ts';

const ROUNDS = 10;

/** Measures how long an attach to a running server takes. */
export async function bench(): Promise<void> {
  using home = new RemoteHome();
  await new BootstrapRun(home).next('ready');
  for (const shell of ['dash', 'bash']) {
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now();
      const run = new BootstrapRun(home, { shell: [shell, '-s'] });
      await run.next('ready');
      times.push(performance.now() - start);
      run.child.kill('SIGKILL');
    }
    times.sort((a, b) => a - b);
    const [median, worst] = [times[ROUNDS / 2]!, times.at(-1)!];
    console.log(
      `bootstrap: attach in ${shell}: ${median.toFixed(0)} ms (worst of ${ROUNDS}: ${worst.toFixed(0)} ms)`,
    );
  }
}
