/*
 * Measures, in a running shell, what 50 tabs in one window cost: creating them, showing them in
 * turn, and reconciling when nothing has changed. It prints averages and the number of views that
 * the idle reconciles added again.
 */
import { startShell } from '../../test/shell.ts';
import { createWindow } from '../windows/hubWindow.ts';
import { getHubWebContents } from '../windows/registry.ts';
import { WcvBrowserRegistry } from './browserRegistry.ts';
import { WcvZOrderController } from './zOrderController.ts';

const TABS = 50;
const PASSES = 1000;

/** Time that a window with many tabs takes for a change of one of them. */
export async function bench(): Promise<void> {
  const { stop } = await startShell();
  // The limit equals the number of tabs, so all 50 can be hidden at once without eviction.
  const registry = new WcvBrowserRegistry({ maxHiddenTabs: TABS });
  const controller = new WcvZOrderController(registry);
  const window = createWindow('data:text/html,Hub');
  const page = getHubWebContents(window)!;
  const keys = Array.from({ length: TABS }, (_, index) => `tab ${index}`);
  const partition = 'persist:hub-browser-bench';
  // The tabs are acquired at the same time, so the figure printed is elapsed time divided by 50:
  // 500 ms in all would show as 10.00.
  const made = await timed(() =>
    Promise.all(keys.map((tabKey) => registry.acquire(window, page, { tabKey, partition }))),
  );
  const slot = { x: 300, y: 50, width: 600, height: 500 };
  const shown = await timed(() => {
    for (const key of keys) registry.show(key, slot, window);
  });
  // Settles what the shows have changed, so the passes timed below start from a finished stack.
  controller.reconcileWindow(window, 'tab-shown');

  let moves = 0;
  const { contentView } = window;
  const { addChildView } = contentView;
  // Counts only views added directly to the window's content view, over all passes together.
  contentView.addChildView = (...args) => {
    moves += 1;
    addChildView.apply(contentView, args);
  };
  const reconciled = await timed(() => {
    for (let pass = 0; pass < PASSES; pass += 1) controller.reconcileWindow(window, 'nothing');
  });
  console.log(`  a new tab                    ${(made / TABS).toFixed(2).padStart(8)} ms`);
  console.log(`  another tab shown            ${(shown / TABS).toFixed(2).padStart(8)} ms`);
  console.log(`  reconcile, nothing changed   ${(reconciled / PASSES).toFixed(3).padStart(8)} ms`);
  console.log(`  views moved by that          ${String(moves).padStart(8)}`);
  window.destroy();
  await stop();
}

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
