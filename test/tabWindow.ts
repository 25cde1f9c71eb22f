/*
 * Wires a tab registry and a z-order controller to one window, without the rest of the
 * application. The store has to be set before the window is created, so that the flag for the
 * layers is there from the start. A test then calls acquire, which waits for the Hub page and
 * returns the tab's entry, and show, which places the tab and has the controller bring the window
 * up to date.
 */
import type { TestContext } from 'node:test';
import {
  WcvBrowserRegistry,
  type WcvBrowserRegistryOptions,
} from '../src/builtinBrowser/browserRegistry.ts';
import type { WcvAcquireRequest } from '../src/builtinBrowser/tabs/tab.ts';
import { WcvZOrderController } from '../src/builtinBrowser/zOrderController.ts';
import {
  CUSTOM_FLAG_OVERRIDES_STORAGE_KEY,
  WCV_THREE_LAYER_STACK_FLAG,
} from '../src/util/product.ts';
import { createWindow } from '../src/windows/hubWindow.ts';
import { setMainStore } from '../src/windows/mainStore.ts';
import { getHubWebContents } from '../src/windows/registry.ts';
import { until } from './until.ts';

interface TabWindowOptions extends Partial<WcvBrowserRegistryOptions> {
  hasThreeLayers?: boolean;
  pinchTimeoutMs?: number;
  commandTimeoutMs?: number;
}

/** Opens a Hub window with real tabs, for tests that call the built-in browser directly. */
export function openTabWindow(
  t: Pick<TestContext, 'after'>,
  { hasThreeLayers = false, pinchTimeoutMs, commandTimeoutMs, ...options }: TabWindowOptions = {},
) {
  const registry = new WcvBrowserRegistry(options);
  const controller = new WcvZOrderController(registry, undefined, {
    pinchTimeoutMs,
    commandTimeoutMs,
  });
  const flags = JSON.stringify({ [WCV_THREE_LAYER_STACK_FLAG]: hasThreeLayers });
  // Serves one item, the flags as a JSON string, and drops all writes.
  setMainStore({
    getItemsSync: () => ({ [CUSTOM_FLAG_OVERRIDES_STORAGE_KEY]: flags }),
    updateItems: async () => {},
  });
  const window = createWindow('data:text/html,Hub');
  const page = getHubWebContents(window)!;
  // A test may destroy the window itself, and a destroyed one must not be destroyed again.
  t.after(() => {
    if (!window.isDestroyed()) window.destroy();
  });
  const acquire = async (tabKey: string, request: Partial<WcvAcquireRequest> = {}) => {
    // A Hub page that loads later would end the agents' steps in its tabs.
    await until('the Hub page', () => page.getURL() !== '' && !page.isLoading());
    const partition = 'persist:hub-browser-test';
    // The request is spread last, so a test can replace the partition.
    await registry.acquire(window, page, { tabKey, partition, ...request });
    return registry.getEntry(tabKey)!;
  };
  const show = (tabKey: string) => {
    registry.show(tabKey, { x: 300, y: 50, width: 600, height: 500 }, window);
    controller.reconcileWindow(window, 'tab-shown');
  };
  return { registry, controller, window, page, acquire, show };
}
