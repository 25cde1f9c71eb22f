import { setTimeout } from 'node:timers/promises';
import { BrowserPage } from './browserPage.ts';
import { SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

const ROUNDS = 20;
/** Pause after the last round, whose pages take a while to close. */
const PAUSE_MS = 1000;

/** Counts the objects that stay behind for each window, tab or script that is opened and closed, and each reload. */
export async function bench(): Promise<void> {
  await using host = await SshHost.start();
  // Without this the updater's library would load during the measurement.
  const hub = await SshHub.start({ store: { autoCheckForUpdates: 'false' } });
  const page = await BrowserPage.of(hub);
  const close = async (window: number, id: number) => {
    await hub.ask('act', window, 'close');
    await hub.until('the end of its page', async () =>
      (await hub.ask('pages')).every((open) => open.id !== id),
    );
  };
  const script = JSON.stringify({
    jailId: 'a',
    pageFacadeBundle: '() => ({})',
    modelScript: 'return 1',
  });
  const rounds: Record<string, () => Promise<unknown>> = {
    window: async () => {
      await hub.ask('chooseMenuItem', 'New Window');
      const other = await hub.page(1);
      const windows = (await hub.ask('windows')).map(({ id }) => id);
      await close(Math.max(...windows), other);
    },
    tab: async () => {
      await page.acquire('tab', 'data:text/html,Page');
      await page.show('tab', { x: 300, y: 50, width: 600, height: 500 });
      await page.call('dispose', 'tab');
    },
    'SSH window': async () => {
      await hub.connect(host);
      const { window, page: id } = await hub.hostWindow(host);
      await close(window, id);
    },
    script: () => hub.evaluate(page.id, `electronNative.runScriptInJail(${script})`),
    reload: async () => {
      await hub.evaluate(page.id, 'void (window.isOld = true, location.reload())');
      await hub.until('the page anew', () =>
        hub.evaluate(page.id, '!window.isOld').catch(() => false),
      );
    },
  };
  for (const [name, round] of Object.entries(rounds)) {
    const leftAfter = async (rounds: number) => {
      for (let i = 0; i < rounds; i++) await round();
      await setTimeout(PAUSE_MS);
      return hub.ask('left');
    };
    // The first rounds fill caches and pools.
    const before = await leftAfter(5);
    const after = await leftAfter(ROUNDS);
    const growth = Object.entries(after).map(([what, count]) => {
      const each = (count - before[what as keyof typeof before]) / ROUNDS;
      return `${each.toFixed(1).padStart(7)} ${what}`;
    });
    console.log(`  ${name.padEnd(12)}${growth.join('')}`);
  }
  await hub.quit();
}
