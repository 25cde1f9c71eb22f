/*
 * Measures two costs in a window with three layers: moving a tab's pane through many widths, and
 * handing a tab a burst of pointer moves. It opens a real window whose page records its own widths
 * and pointer places, then wraps `setBounds` of two views to count the calls. Both measurements
 * share that page, so each waits until the page has settled and empties its record first.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { startShell } from '../../test/shell.ts';
import { openTabWindow } from '../../test/tabWindow.ts';
import { getHubClipView } from '../windows/registry.ts';

const STEPS = 600;
const MOVES = 1000;

/** A page that records its sizes and the pointer's moves. */
const PAGE = `data:text/html,<body style="margin:0;height:100vh"><script>
  widths = []; onresize = () => widths.push(innerWidth);
  places = []; onmousemove = ({ clientX }) => places.push(clientX);
</script>`;

/** Time that a sliding pane and a fast pointer take in a three-layer window. */
export async function bench(): Promise<void> {
  const { stop } = await startShell();
  const ends: (() => unknown)[] = [];
  // Collects the cleanup functions that `openTabWindow` registers; they run in that order once
  // everything is printed.
  const after = (end?: unknown) => void ends.push(end as () => unknown);
  const opened = openTabWindow({ after }, { hasThreeLayers: true });
  const { registry, controller, window, acquire, show } = opened;
  const { guest, view } = await acquire('a');
  await guest.loadURL(PAGE);
  show('a');
  const ask = (code: string) => guest.executeJavaScript(code);
  const settled = async (code: string) => {
    while (!(await ask(code))) await pause(10);
  };
  await settled('innerWidth === 600');
  // Drops the sizes from the opening, so that only those of the slide are counted. `void` keeps
  // the removed items from being sent back.
  await ask('void widths.splice(0)');

  const calls = { clip: 0, page: 0 };
  for (const [name, each] of [
    ['clip', getHubClipView(window)!],
    ['page', view],
  ] as const) {
    // Bound before it is replaced, or the counting version would call itself.
    const setBounds = each.setBounds.bind(each);
    each.setBounds = (bounds) => {
      calls[name]++;
      setBounds(bounds);
    };
  }
  const slide = timed(() => {
    for (let step = 1; step <= STEPS; step++) {
      const slot = { x: 300, y: 50, width: 600 + step, height: 500 };
      // Only the last step ends the transition: widths run from 601 to 1200, and `contentWidth` is
      // 1200 throughout.
      const isTransitioning = step < STEPS;
      registry.setBounds('a', slot, { contentWidth: 600 + STEPS, isTransitioning });
    }
  });
  await settled(`innerWidth === ${600 + STEPS}`);
  print('a step of a sliding pane', `${(slide / STEPS).toFixed(3)} ms`);
  print(
    `calls for ${STEPS} steps`,
    `${calls.clip} to place the clip, ${calls.page} to size the tab`,
  );
  print('sizes that its page had', await ask('widths.length'));

  const catcher = controller.stackOf(window).catcher!;
  // With the slot at 300, 50, this point lies 10 inside the tab on both axes.
  catcher.handleHubCursor({ dipX: 310, dipY: 60, isHole: true });
  await settled('places.length > 0');
  await ask('void places.splice(0)');
  const start = performance.now();
  const burst = timed(() => {
    for (let x = 1; x <= MOVES; x++) {
      const move = { x, y: 10, modifiers: 0, pressId: null, isDragging: false, button: 'none' };
      catcher.presses.move(move as never);
    }
  });
  // The browser may merge moves, so this waits for the last place instead of a count. It polls
  // about every 10 ms, which limits how exact the arrival time is.
  await settled(`places.at(-1) === ${MOVES}`);
  const arrival = performance.now() - start;
  print('a move of the pointer', `${(burst / MOVES).toFixed(3)} ms`);
  print(`moves that the page got of ${MOVES}`, await ask('places.length'));
  print('until it had the last', `${arrival.toFixed(0)} ms`);

  for (const end of ends) await end();
  await stop();
}

function timed(work: () => void): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

const print = (what: string, value: unknown) => console.log(`  ${what.padEnd(34)} ${value}`);
