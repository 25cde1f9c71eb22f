import { Hub } from '../../../test/hub.ts';

const CALLS = 300;

/** Measures how long a page waits for a reply of the main process, and the share of the test's own connection. */
export async function bench(): Promise<void> {
  const hub = await Hub.start();
  const page = await hub.page();
  // The time from this process to the application isn't part of the reply's.
  const hop = await average(() => hub.ask('errorBoxes'));
  const evaluate = await average(() => hub.evaluate(page, '0'));
  show('protocol, there and back', evaluate - hop);
  show('invoke', await fromPage(hub, page, 'electronNative.isMaximized()'));
  show(
    'invoke with 1 MB',
    await fromPage(hub, page, `electronNative.wcvBrowser.setThemeColor(' '.repeat(1e6))`, 10),
  );
  await hub.quit();
}

async function average(call: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  for (let i = 0; i < CALLS; i += 1) await call();
  return (performance.now() - start) / CALLS;
}

/** Measures the time in the page, so that only the call itself counts. */
function fromPage(hub: Hub, page: number, call: string, calls = CALLS): Promise<number> {
  return hub.evaluate(
    page,
    `(async () => {
      const start = performance.now();
      for (let i = 0; i < ${calls}; i += 1) await ${call};
      return (performance.now() - start) / ${calls};
    })()`,
  );
}

const show = (name: string, time: number) =>
  console.log(`  ${name.padEnd(28)} ${time.toFixed(2).padStart(8)} ms`);
