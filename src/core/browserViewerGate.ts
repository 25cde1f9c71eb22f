import { app } from 'electron';
import type { ActuatorClient } from '../actuator/client.ts';
import type { BrowserViewerHandler } from '../browserStream/handler.ts';
import type { BuiltinBrowser } from '../builtinBrowser/builtinBrowser.ts';
import { evaluateRemoteControlBrowserStreamEnabled } from '../store/flags.ts';
import type { StorageManager } from '../store/storageManager.ts';
import { CUSTOM_FLAG_OVERRIDES_STORAGE_KEY, RC_BROWSER_STREAM_FLAG } from '../util/product.ts';

interface BrowserViewerGateOptions {
  store: StorageManager;
  browser: BuiltinBrowser;
  client: ActuatorClient;
}

/** Serves remote viewers of the agents' tabs while the feature flag for that is on. */
export function followBrowserViewerFlag({ store, browser, client }: BrowserViewerGateOptions) {
  let handler: BrowserViewerHandler | undefined;
  let followed = Promise.resolve();
  const follow = async () => {
    const items = await store.getItems();
    if (evaluateRemoteControlBrowserStreamEnabled(items, process.env, app.isPackaged)) {
      const { wcvBrowserRegistry: registry, wcvZOrderController: controller } = browser;
      const { BrowserViewerHandler } = await import('../browserStream/handler.ts');
      handler ??= new BrowserViewerHandler({ registry, controller, client });
    } else {
      await handler?.dispose();
      handler = undefined;
    }
  };
  const followNext = () => {
    followed = followed
      .then(follow)
      .catch((error) => console.error('Remote viewers of the browser are not served:', error));
  };
  store.onDidChange((changes) => {
    if (RC_BROWSER_STREAM_FLAG in changes || CUSTOM_FLAG_OVERRIDES_STORAGE_KEY in changes) {
      followNext();
    }
  });
  followNext();
}
