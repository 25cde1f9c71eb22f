/*
 * Checks the widths of the clip view and of the page in it while a tab's slot moves, and what
 * becomes of a tab that is evicted, watched from afar or moved to another window. The tests drive
 * the registry and read bounds and visibility back from the views. All slots have one height, so
 * the widths tell the result.
 */
import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import type { Rectangle } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { getHubClipView } from '../../windows/registry.ts';
import type { WcvBoundsOptions, WcvTabEntry } from './tab.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

const HEIGHT = 500;
const slotOf = (width: number): Rectangle => ({ x: 300, y: 50, width, height: HEIGHT });

async function openPane(t: TestContext) {
  const opened = openTabWindow(t, { hasThreeLayers: true });
  const { registry, window, acquire } = opened;
  const clip = getHubClipView(window)!;
  const heard: string[] = [];
  registry.onClipVisibilityChanged((_window, reason) => heard.push(reason));
  const open = async (tabKey: string) => {
    const entry = await acquire(tabKey);
    // Layout hides the clip view until the tab's reveal is ready, and widths would then give 0 for
    // it. Settling it here spares the tests that wait.
    entry.reveal.settle();
    return entry;
  };
  /** Widths of the clip view and of the page in it; 0 for a hidden clip. */
  const widths = ({ view }: WcvTabEntry) => [
    clip.getVisible() ? clip.getBounds().width : 0,
    view.getBounds().width,
  ];
  return { ...opened, clip, heard, open, widths };
}

test('while its pane slides open or closed, a page lays out at the final size only', async (t) => {
  const { registry, window, open, widths } = await openPane(t);
  const entry = await open('a');
  // The slot starts without area. The first step therefore opens the pane, and for that layout
  // drops the rule that a page can only grow.
  registry.show('a', slotOf(0), window);
  const steps: [
    place: number,
    options: WcvBoundsOptions,
    expected: [place: number, page: number],
  ][] = [
    // The pane opens from nothing: the page has the final size at once.
    [10, { contentWidth: 900, isTransitioning: true }, [10, 900]],
    [400, { contentWidth: 900, isTransitioning: true }, [400, 900]],
    [900, { contentWidth: 900 }, [900, 900]],
    // During a slide the page can only grow.
    [850, { contentWidth: 700, isTransitioning: true }, [850, 900]],
    [950, { contentWidth: 950, isTransitioning: true }, [950, 950]],
    [700, {}, [700, 700]],
    // A page may be 1 DIP larger than its slot, since both are rounded.
    [700, { contentWidth: 701 }, [700, 701]],
    [700, { contentWidth: 2000 }, [700, 701]],
    [700, { contentWidth: 600 }, [700, 700]],
    // The pane closes, and opens with the page in the size that it had.
    [300, { contentWidth: 700, isTransitioning: true }, [300, 700]],
    [0, {}, [0, 700]],
    [5, { contentWidth: 600, isTransitioning: true }, [5, 600]],
  ];
  // The steps share one tab, so each starts from the sizes that the last one left. At 850 the
  // wanted width is 700, the slot raises it to 850, and the 900 already applied wins because the
  // slide is on. At 700 without a slide, a content width of 2000 is cut to 701.
  for (const [place, options, expected] of steps) {
    registry.setBounds('a', slotOf(place), options);
    assert.deepEqual(widths(entry), expected, `${place} ${JSON.stringify(options)}`);
  }
  // The pane's slot is 5 DIP wide by now, but the size stored for new tabs is the content width of
  // 600.
  const next = await open('b');
  assert.equal(
    next.view.getBounds().width,
    600,
    'not the width of a pane that has just begun to open',
  );
});

test('a slide is over a second after its last step', async (t) => {
  const { registry, window, open, widths, heard } = await openPane(t);
  const entry = await open('a');
  registry.show('a', slotOf(600), window);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  registry.setBounds('a', slotOf(500), { contentWidth: 600, isTransitioning: true });
  t.mock.timers.tick(999);
  // Comes 1 ms before the first step's second is up and starts the wait anew, so the page still
  // has 600 after 1998 ms in all.
  registry.setBounds('a', slotOf(400), { contentWidth: 600, isTransitioning: true });
  t.mock.timers.tick(999);
  assert.deepEqual(widths(entry), [400, 600]);
  heard.splice(0);
  // Ends the slide. The content width of 600 is then limited to the slot's 400 plus 1 DIP, which
  // gives 401.
  t.mock.timers.tick(1);
  assert.deepEqual([widths(entry), heard], [[400, 401], ['slot-transition-timeout']]);
});

test('a tab that comes back from eviction appears where its pane is by then', async (t) => {
  const { registry, window, page, open, widths } = await openPane(t);
  await open('a');
  registry.options.maxHiddenTabs = 0;
  registry.evictHiddenIfNeeded();
  registry.options.maxHiddenTabs = 1;
  const sliding = { contentWidth: 600, isTransitioning: true };
  const shown = registry.rehydrateEvictedAndShow(window, page, 'a', slotOf(10), sliding);
  // Runs before the tab is back. This newer slot must win over the 10 DIP passed above, and
  // without isTransitioning it must also end the slide.
  registry.setBounds('a', slotOf(600), { contentWidth: 601 });
  assert.ok((await shown)?.visible);
  const entry = registry.getEntry('a')!;
  entry.reveal.settle();
  assert.deepEqual([...widths(entry), entry.slide.isOn], [600, 601, false]);
});

test('a tab that a remote viewer watches goes on painting while the window shows another one', async (t) => {
  const { registry, window, clip, open } = await openPane(t);
  const [shown, watched] = [await open('shown'), await open('watched')];
  registry.show('watched', slotOf(700), window);
  registry.setRemoteStreamActive('watched', true);
  registry.show('shown', slotOf(400), window);
  const seen = () => [shown, watched].map(({ view }) => view.getVisible());
  assert.deepEqual(seen(), [true, true]);
  assert.equal(clip.children.at(-1), shown.view);
  assert.equal(watched.view.getBounds().width, 700);

  registry.hide('shown');
  assert.deepEqual(seen(), [false, true]);
  // With no tab shown, the clip view takes the size of the watched page and sits at 0, 0 instead
  // of the slot's 300, 50.
  assert.deepEqual(clip.getBounds(), { x: 0, y: 0, width: 700, height: HEIGHT });
  assert.ok(clip.getVisible());
  registry.setRemoteStreamActive('watched', false);
  assert.deepEqual([...seen(), clip.getVisible()], [false, false, false]);
});

test('a tab keeps its page when it moves to another window', async (t) => {
  const { registry, window, page, open, heard } = await openPane(t);
  const entry = await open('a');
  registry.show('a', slotOf(600), window);
  const { window: other } = openTabWindow(t);
  heard.splice(0);
  const { webContentsId } = await registry.acquire(other, page, {
    tabKey: 'a',
    partition: entry.partition,
  });
  assert.equal(webContentsId, entry.webContentsId);
  assert.deepEqual([entry.parentWindow, entry.visible], [other, false]);
  assert.ok(other.contentView.children.includes(entry.view) && entry.view.getVisible());
  assert.deepEqual(heard, ['tab-reparented']);
  assert.ok(!getHubClipView(window)?.getVisible());

  await registry.acquire(window, page, { tabKey: 'a', partition: entry.partition });
  assert.ok(getHubClipView(window)?.children.includes(entry.view));
  // A window that closes disposes of the tabs that belong to it. This one has moved back by now,
  // so its page must live on.
  other.destroy();
  assert.ok(!entry.guest.isDestroyed());
});
