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
  page?.on('before-input-event', (event, input) => {
    const { type, meta, control, shift, alt } = input;
    if (type !== 'keyDown') return;
    // Keyboards of other scripts have the menu's shortcuts on the same keys. AltGr types characters.
    const isLatin = /^[a-z]$/i.test(input.key) || alt || input.modifiers?.includes('altgr');
    const key = (isLatin ? input.key : input.code.replace('Key', '')).toLowerCase();
    const isCommand = isMac ? meta : control;
    const take = (action: () => void) => {
      event.preventDefault();
      // A key that is held down is still one wish.
      if (!input.isAutoRepeat) action();
    };
    if (isCommand && shift && key === 'n') take(actions.createNewWindow);
    if (isCommand && key === 'q') take(actions.onQuitRequested);
    if (!app.isPackaged && !isMac && control && !alt && key === 'r') {
      take(() => (shift ? page.reloadIgnoringCache() : page.reload()));
    }
  });
}
