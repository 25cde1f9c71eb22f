import { app, type BaseWindow, type Input } from 'electron';
import { getHubWebContents, setShowQuitConfirmation } from './registry.ts';

interface HubWindowActions {
  createNewWindow(): void;
  reload(ignoringCache: boolean): void;
}

/** A letter that isn't Latin. */
const OTHER_SCRIPT = /^[^\p{Script=Latin}\p{Script=Common}]/u;
/** Punctuation marks that Hebrew and Greek keyboards have where Latin ones have letters, as key code and mark. */
const SIGNS_ON_LETTERS = ['KeyQ/', 'KeyQ;', "KeyW'"];

/** The key of a shortcut, in lower case. On keyboards without Latin letters it is the letter at the same place. */
export function shortcutKey({ key, code }: Pick<Input, 'key' | 'code'>): string {
  const isOther = OTHER_SCRIPT.test(key) || SIGNS_ON_LETTERS.includes(code + key);
  return (isOther ? code.replace('Key', '') : key).toLowerCase();
}

/** Quits after asking the user. Only the keyboard shortcut does that. */
export function askToQuit(): void {
  setShowQuitConfirmation(true);
  app.quit();
}

/** Handles keyboard shortcuts of a Hub window, before its page and the menu get them. */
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
      // A key that is held down counts once.
      if (!input.isAutoRepeat) action();
    };
    if (isCommand && shift && key === 'n') take(actions.createNewWindow);
    if (isCommand && key === 'q') take(askToQuit);
    if (!app.isPackaged && !isMac && control && !alt && key === 'r') {
      take(() => actions.reload(shift));
    }
  });
}
