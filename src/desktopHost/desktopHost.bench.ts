import { DesktopPrograms } from '../../standins/desktop/program.ts';
import { DesktopHelper } from './helper/desktopHelper.ts';

/** What large pictures cost on their way from the helper, whose lines come in pieces of 64 KiB. */
export async function bench(): Promise<void> {
  using programs = new DesktopPrograms();
  const helper = new DesktopHelper({ binaryPath: programs.helper, log: () => {} });
  try {
    await helper.call('run');
    for (const megabytes of [5, 10, 20]) {
      const start = performance.now();
      await helper.call('run', { code: `return { png_b64: 'A'.repeat(${megabytes}e6) }` });
      const ms = performance.now() - start;
      console.log(`desktop helper: a line of ${megabytes} MB in ${ms.toFixed(0)} ms`);
    }
  } finally {
    helper.stop();
  }
}
