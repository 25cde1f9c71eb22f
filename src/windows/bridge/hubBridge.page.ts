import { contextBridge, ipcRenderer, webFrame, webUtils } from 'electron';
import { installCustomFlagOverridesSync } from './flagOverridesSync.page.ts';
import { createGlobals } from './globals.ts';
import { installWcvThreeLayerHoleReporter } from './holeReporter.page.ts';
import { installMessageBoxes } from './messageBoxes.page.ts';
import { isRemotePage, WCV_THREE_LAYER_STACK_ARG } from './pageArguments.ts';
import { SCRIPT_JAIL_PORT_CHANNEL, SCRIPT_JAIL_PORT_MESSAGE_TYPE } from './scriptJailPort.ts';
import { installHubSurfaceThemeAutoSync } from './surfaceThemeSync.page.ts';

// The preload script of every Hub page. In pages of SSH hosts it also runs in frames, which get message boxes only.

// Each component of a page may add a listener to the same channel.
ipcRenderer.setMaxListeners(0);

const pageArguments = process.argv;
const remote = isRemotePage(pageArguments);

if (!remote) {
  ipcRenderer.on(SCRIPT_JAIL_PORT_CHANNEL, (event, payload) => {
    const message = { type: SCRIPT_JAIL_PORT_MESSAGE_TYPE, jailId: payload?.jailId };
    window.postMessage(message, '*', [...event.ports]);
  });
}

if (window === window.top) {
  for (const [name, api] of createGlobals({ ipcRenderer, webFrame, webUtils }, pageArguments)) {
    contextBridge.exposeInMainWorld(name, api);
  }
}

if (remote) {
  installMessageBoxes({ ipcRenderer, webFrame });
} else {
  installHubSurfaceThemeAutoSync(ipcRenderer);
  installCustomFlagOverridesSync({ ipcRenderer, webFrame });
  if (pageArguments.includes(WCV_THREE_LAYER_STACK_ARG)) {
    installWcvThreeLayerHoleReporter(ipcRenderer, () => webFrame.getZoomFactor());
  }
}
