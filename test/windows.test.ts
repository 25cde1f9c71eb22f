/*
 * Drives the Hub through its windows, keys, menus, tray and pages, and waits for the effect of
 * what it did. The first two tests start a Hub of their own. Those in the group share one Hub and
 * its first page, so they depend on the state that the tests before them leave: the zoom test
 * closes its second window again, and the test after which the page stays crashed comes last.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { channelRules } from '../src/windows/bridge/channels.ts';
import { Hub, isMac } from './hub.ts';
import { MacHub } from './macHub.ts';

test('windows reopen where they were, as far as the displays allow', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'hub-test-'));
  t.after(() => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }));
  // The window reaches to x = 3100 and y = 1000, so it fits on the second display, which spans
  // 1920 to 3200 and 0 to 1024.
  const place = { x: 2000, y: 100, width: 1100, height: 900 };
  // The runs share `userData`, so a run finds what the one before it saved. The earlier Hub must
  // have quit by then.
  const run = async (...furtherDisplays: Electron.Rectangle[]) => {
    const hub = await Hub.start({ userData, settings: { furtherDisplays } });
    const [window] = await hub.ask('windows');
    assert.ok(window);
    return { hub, window };
  };
  const second = { x: 1920, y: 0, width: 1280, height: 1024 };

  const first = await run(second);
  await first.hub.ask('setBounds', first.window.id, place);
  await first.hub.quit();

  const { hub, window } = await run(second);
  assert.deepEqual(window.bounds, place);
  await hub.ask('press', 'CmdOrCtrl+Shift+N');
  // The expected place is 28 pixels from the corner of the second display: 1920 + 28 = 1948 and 0
  // + 28 = 28. With the same step down from the first window, the bottom would be at 100 + 28 +
  // 900 = 1028, past the display's 1024.
  const sibling = await hub.until('a second window', async () => (await hub.ask('windows'))[1]);
  // Below the first window it would not fit on the display.
  assert.deepEqual(sibling.bounds, { ...place, x: 1948, y: 28 });
  await hub.ask('act', sibling.id, 'close');
  // Until then, a quit would save its place.
  await hub.until('its end', async () => (await hub.ask('windows')).length === 1);
  // Quitting while maximized must keep two things: that the window was maximized, and the size it
  // had before.
  await hub.ask('act', window.id, 'maximize');
  await hub.quit();

  // Without the second display, the saved place lies on no display at all.
  const alone = await run();
  assert.ok(alone.window.maximized);
  await alone.hub.ask('act', alone.window.id, 'unmaximize');
  const [restored] = await alone.hub.ask('windows');
  // The size is kept and the window is centred on a display of 1920 × 1080: (1920 - 1100) / 2 =
  // 410 and (1080 - 900) / 2 = 90.
  assert.deepEqual(restored?.bounds, { x: 410, y: 90, width: 1100, height: 900 });
  await alone.hub.quit();
});

test('the application handles all channels that pages can use', async (t) => {
  // Only on macOS can agents use the computer, which takes further channels.
  const { hub } = await MacHub.start(t);
  const unheard = [];
  // Gathers the channels without a handler instead of stopping at the first, so that a failure
  // names them all. Electron keeps `invoke` handlers apart from ordinary listeners, hence the
  // flag.
  for (const [channel, { kind }] of channelRules) {
    if (!(await hub.ask('isHeard', channel, kind === 'invoke'))) unheard.push(channel);
  }
  assert.deepEqual(unheard, []);
  await hub.quit();
});

describe('a Hub window', () => {
  let hub: Hub;
  let page: number;
  before(async () => {
    hub = await Hub.start();
    page = await hub.page();
  });
  after(() => hub.quit());

  test('only the plain reload keys reload the page', {
    skip: isMac && 'macOS has none',
  }, async () => {
    // The mark lives on the page's `window`, so it survives until the page is reloaded.
    await hub.evaluate(page, 'void (window.isOld = true)');
    await hub.ask('press', 'CmdOrCtrl+Alt+R');
    assert.equal(await hub.evaluate(page, 'isOld'), true);
    await hub.ask('press', 'CmdOrCtrl+R');
    // During the reload an evaluation may fail, which counts as "not yet" rather than as an error.
    const isNew = () => hub.evaluate(page, 'typeof isOld === "undefined"').catch(() => false);
    await hub.until('a new page', isNew);
  });

  const zoomOf = (id: number) => hub.evaluate<number>(id, 'devicePixelRatio');
  const storedZoom = async () =>
    (await hub.evaluate<Record<string, string>>(page, 'nativeStorage.getItems()')).zoomLevel;

  test('menu, keys, mouse wheel and page change the same zoom level, which new windows have too', async () => {
    // The order matters, as the steps build on one another: from level 0 they go up by 0.5 to 2,
    // down to 1 and up again to 1.5.
    const ways: [level: string, () => Promise<unknown>][] = [
      ['0.5', () => hub.ask('chooseMenuItem', 'Zoom In')],
      ['1', () => hub.ask('press', 'CmdOrCtrl+=')],
      ['1.5', () => hub.ask('press', 'CmdOrCtrl+Shift++')],
      ['2', () => hub.evaluate(page, 'electronNative.zoomIn()')],
      ['1.5', () => hub.ask('press', 'CmdOrCtrl+-')],
      ['1', () => hub.ask('zoomWheel', page, 'out')],
      ['1.5', () => hub.ask('zoomWheel', page, 'in')],
    ];
    for (const [level, zoom] of ways) {
      await zoom();
      await hub.until(`level ${level}`, async () => (await storedZoom()) === level);
    }
    // Chromium's zoom factor is 1.2 to the power of the level, so level 1.5 gives about 1.315. The
    // comparison allows for rounding.
    const factor = 1.2 ** 1.5;
    const hasZoom = async (id: number) => Math.abs((await zoomOf(id)) - factor) < 0.01;
    await hub.until('the zoom', () => hasZoom(page));
    await hub.ask('chooseMenuItem', 'New Window');
    const sibling = await hub.page(1);
    await hub.until('the zoom', () => hasZoom(sibling));
    // The wheel turns over the second window, but the level is read through the first page, which
    // shows that both share it.
    await hub.ask('zoomWheel', sibling, 'in');
    await hub.until('the step', async () => (await storedZoom()) === '2');
    await hub.ask('press', 'CmdOrCtrl+0');
    await hub.until('the reset', async () => (await storedZoom()) === '0');
    // Later tests take the first window in the list for theirs, so the second one must be gone
    // before they start.
    const [, second] = await hub.ask('windows');
    await hub.ask('act', second?.id ?? 0, 'close');
    await hub.until('its end', async () => (await hub.ask('windows')).length === 1);
  });

  test('the tray counts the agents and opens the window', async () => {
    const label = async () => (await hub.ask('tray')).items[0]?.label;
    for (const [count, text] of [
      [1, '1 agent running'],
      [3, '3 agents running'],
      [0, 'No agents running'],
    ]) {
      await hub.evaluate(page, `agent.updateActiveAgentCount(${count})`);
      assert.equal(await label(), text);
    }
    const [window] = await hub.ask('windows');
    await hub.ask('act', window?.id ?? 0, 'minimize');
    // A page may ask to be maximized while its window is minimized, but that must not bring the
    // window up.
    await hub.evaluate(page, 'electronNative.maximize()');
    assert.ok((await hub.ask('windows'))[0]?.minimized, 'a page brought its window up');
    // On macOS a click opens the menu.
    await (isMac ? hub.ask('chooseTrayItem', 'Open Quorvane') : hub.ask('clickTray'));
    const [shown] = await hub.ask('windows');
    assert.ok(shown?.focused && !shown.minimized);
  });

  test('a crashed curtain comes back in the current colour', async () => {
    // The curtain is recognised by its `data:` URL.
    const curtain = (await hub.ask('pages')).find(({ url }) => url.startsWith('data:'))?.id ?? 0;
    const color = () => hub.evaluate(curtain, 'getComputedStyle(document.body).backgroundColor');
    await hub.evaluate(page, 'electronNative.wcvBrowser.setThemeColor("#102030")');
    await hub.until('the colour', async () => (await color()) === 'rgb(16, 32, 48)');
    // A crashed page cannot be asked for its colour; the failure becomes an empty text, which
    // matches no colour, and the wait goes on.
    const repainted = (expected: string) =>
      hub.until(expected, async () => (await color().catch(() => '')) === expected);
    await hub.ask('crash', curtain);
    await repainted('rgb(16, 32, 48)');
    // The colour changes while the curtain crashes, so the old curtain may miss the change. The
    // new one must still show `#203040`, which is rgb(32, 48, 64).
    await Promise.all([
      hub.evaluate(page, 'electronNative.wcvBrowser.setThemeColor("#203040")'),
      hub.ask('crash', curtain),
    ]);
    await repainted('rgb(32, 48, 64)');
  });

  test('a crashed page is reloaded and signed in, but only three times in a row', async () => {
    // The wait for "Signed in" before crashes 2, 3 and 4 proves the three reloads; after the
    // fourth crash the Hub must give up.
    for (let crashes = 1; crashes <= 4; crashes++) {
      await hub.until('the page', () =>
        hub.evaluate(page, 'document.body.innerText.includes("Signed in")').catch(() => false),
      );
      await hub.ask('crash', page);
      // Splitting at n reports gives n + 1 parts, so after the second crash the output must hold
      // at least two reports.
      await hub.until('the report', () => hub.output.split('renderer has ended').length > crashes);
    }
    await hub.until('the end of it', () => /Leaving the page as it is/.test(hub.output));
  });
});
