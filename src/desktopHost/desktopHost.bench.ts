import { DesktopPrograms } from '../../standins/desktop/program.ts';
import { DesktopHelper } from './helper/desktopHelper.ts';

/** Measures how long large screenshots take to read. The helper's lines come in chunks of 64 KiB. */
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
