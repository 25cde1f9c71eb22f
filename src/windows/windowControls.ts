import { app, type BaseWindow, type Menu, type WebContents } from 'electron';
import { isForemarkBuild } from '../util/edition.ts';

const CUSTOM_WINDOW_CONTROLS_SWITCH = 'custom-window-controls';
const NATIVE_WINDOW_CONTROLS_SWITCH = 'native-window-controls';
const MAXIMIZED_CHANGED_CHANNEL = 'window:maximized-changed';

export interface WindowControlsSettings {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  hasSwitch?: (name: string) => boolean;
  isForemark?: boolean;
}

/** Whether the Hub pages of new local windows draw the window buttons. */
export function isCustomWindowControlsEnabled({
  platform = process.platform,
  env = process.env,
  hasSwitch = (name) => app.commandLine.hasSwitch(name),
  isForemark = isForemarkBuild(),
}: WindowControlsSettings = {}): boolean {
  if (platform === 'darwin') return false;
  const wish = env.VMR_CUSTOM_WINDOW_CONTROLS;
  if (hasSwitch(NATIVE_WINDOW_CONTROLS_SWITCH) || wish === '0') return false;
  return hasSwitch(CUSTOM_WINDOW_CONTROLS_SWITCH) || wish === '1' || isForemark;
}

/** Tells a page that draws the window buttons whether the window is maximised. */
export function forwardMaximizedState(
  window: BaseWindow,
  getPage: () => WebContents | undefined,
): void {
  const tell = () => {
    const page = window.isDestroyed() ? undefined : getPage();
    if (page && !page.isDestroyed()) page.send(MAXIMIZED_CHANGED_CHANNEL, window.isMaximized());
  };
  window.on('maximize', tell);
  window.on('unmaximize', tell);
  window.on('enter-full-screen', tell);
  window.on('leave-full-screen', tell);
}

/** Whether Hub pages have developer tools. Packaged builds don't have them. */
export const isDebugConsoleEnabled = () => !app.isPackaged;

/** Hides the menu items for developer tools in builds without them. */
export function configureDebugConsoleMenu(menu: Menu, enabled = isDebugConsoleEnabled()): void {
  if (enabled) return;
  for (const item of menu.items) {
    if (item.role?.toLowerCase() === 'toggledevtools') item.visible = false;
    if (item.submenu) configureDebugConsoleMenu(item.submenu, enabled);
  }
}
