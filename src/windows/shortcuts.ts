import { app, type BaseWindow, type Input } from 'electron';
import { getHubWebContents, setShowQuitConfirmation } from './registry.ts';

export interface HubWindowActions {
  createNewWindow(): void;
  reload(ignoringCache: boolean): void;
}

/** A letter of another script, and the signs that Hebrew and Greek keyboards have on letters' keys. */
const OTHER_SCRIPT = /^[^\p{Script=Latin}\p{Script=Common}]/u;
const SIGNS_ON_LETTERS = ['KeyQ/', 'KeyQ;', "KeyW'"];

/**
 * The key that a shortcut names, in lower case: keyboards of other scripts have shortcuts where Latin ones
 * have their letters.
 */
export function shortcutKey({ key, code }: Pick<Input, 'key' | 'code'>): string {
  const isOther = OTHER_SCRIPT.test(key) || SIGNS_ON_LETTERS.includes(code + key);
  return (isOther ? code.replace('Key', '') : key).toLowerCase();
}

/** What the quit shortcut does: only it asks the user first. */
export function askToQuit(): void {
  setShowQuitConfirmation(true);
  app.quit();
}

/** Keys that a Hub window takes before its page and the menu see them. */
export function registerKeybindings(window: BaseWindow, actions: HubWindowActions): void {
  const page = getHubWebContents(window);
  const isMac = process.platform === 'darwin';
  page?.on('before-input-event', (event, input) => {
    const { type, meta, control, shift, alt } = input;
    if (type !== 'keyDown') return;
    const key = shortcutKey(input);
    const isCommand = isMac ? meta : control;
    const take = (action: () => void) => {
      event.preventDefault();
      // A key that is held down is still one wish.
      if (!input.isAutoRepeat) action();
    };
    if (isCommand && shift && key === 'n') take(actions.createNewWindow);
    if (isCommand && key === 'q') take(askToQuit);
    if (!app.isPackaged && !isMac && control && !alt && key === 'r') {
      take(() => actions.reload(shift));
    }
  });
}
