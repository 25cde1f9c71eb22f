import { app, type BaseWindow } from 'electron';
import { getHubWebContents } from './registry.ts';

export interface HubWindowActions {
  createNewWindow(): void;
  onQuitRequested(): void;
}

/** Keys that a Hub window takes before its page and the menu see them. */
export function registerKeybindings(window: BaseWindow, actions: HubWindowActions): void {
  const page = getHubWebContents(window);
  const isMac = process.platform === 'darwin';
  page?.on('before-input-event', (event, { type, key: typed, meta, control, shift, alt }) => {
    if (type !== 'keyDown') return;
    const key = typed.toLowerCase();
    const isCommand = isMac ? meta : control;
    if (isCommand && shift && key === 'n') {
      event.preventDefault();
      actions.createNewWindow();
    }
    if (isCommand && key === 'q') {
      event.preventDefault();
      actions.onQuitRequested();
    }
    if (!app.isPackaged && !isMac && control && !alt && key === 'r') {
      event.preventDefault();
      if (shift) page.reloadIgnoringCache();
      else page.reload();
    }
  });
}
