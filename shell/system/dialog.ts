import { electronModule } from '../electronObject.ts';
import { later, state } from '../state.ts';
import type { BaseWindow } from '../windows/windows.ts';

interface MessageBox {
  options: Electron.MessageBoxOptions;
  window: BaseWindow | undefined;
  answer(response: number, checkboxChecked?: boolean): void;
}

/** Open message boxes, the oldest first. */
export const openBoxes: MessageBox[] = [];
/** All error boxes so far. They close at once, as they would block the process. */
export const errorBoxes: { title: string; content: string }[] = [];

type BoxArguments =
  [Electron.BaseWindow, Electron.MessageBoxOptions] | [Electron.MessageBoxOptions];

/** The parent window of a dialog, which must still exist. */
function parentIn(args: unknown[]): BaseWindow | undefined {
  const parent = args.length > 1 ? (args[0] as BaseWindow) : undefined;
  if (parent?.isDestroyed()) throw new TypeError('Object has been destroyed');
  return parent;
}

/**
 * Takes the focus from a dialog's window, which keeps it only on macOS. Returns the function that gives it back a moment
 * later.
 */
function takeFocus(window = state.focused as BaseWindow | undefined): () => void {
  if (process.platform === 'darwin' || !window?.isFocused()) return () => {};
  const blur = setImmediate(() => window.isDestroyed() || window.blur());
  return () => {
    clearImmediate(blur);
    later(() => state.focused || window.isDestroyed() || window.focus());
  };
}

/** The button that the user presses with the Escape key. */
function cancelIdOf({ cancelId, buttons = [] }: Electron.MessageBoxOptions): number {
  return (
    cancelId ??
    Math.max(
      0,
      buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
    )
  );
}

function showMessageBox(...args: BoxArguments): Promise<Electron.MessageBoxReturnValue> {
  const options = args.at(-1) as Electron.MessageBoxOptions;
  const window = parentIn(args);
  // As in Electron, there is no `response` then.
  if (options.signal?.aborted) return Promise.resolve({ checkboxChecked: false } as never);
  return new Promise((resolve) => {
    const answer = (response: number, checkboxChecked = false) => {
      const index = openBoxes.indexOf(box);
      if (index < 0) return;
      openBoxes.splice(index, 1);
      returnFocus();
      resolve({ response, checkboxChecked });
    };
    const box: MessageBox = { options, window, answer };
    openBoxes.push(box);
    const returnFocus = takeFocus(window);
    options.signal?.addEventListener('abort', () => answer(cancelIdOf(options)), { once: true });
  });
}

/** Labels of the buttons that the user will press in the next blocking message boxes. */
export const nextBoxAnswers: string[] = [];

/** Answers a blocking message box with the next prepared button, else cancels it. */
function showMessageBoxSync(...args: BoxArguments): number {
  parentIn(args);
  const options = args.at(-1) as Electron.MessageBoxOptions;
  const index = options.buttons?.indexOf(nextBoxAnswers[0] ?? '') ?? -1;
  if (index < 0) return cancelIdOf(options);
  nextBoxAnswers.shift();
  return index;
}

interface FileDialog {
  options: Electron.OpenDialogOptions;
  /** Closes the dialog. Without paths it counts as cancelled. */
  choose(filePaths: string[]): void;
}

export const openFileDialogs: FileDialog[] = [];

type FileDialogArguments =
  [Electron.BaseWindow, Electron.OpenDialogOptions] | [Electron.OpenDialogOptions];

function showOpenDialog(...args: FileDialogArguments): Promise<Electron.OpenDialogReturnValue> {
  const returnFocus = takeFocus(parentIn(args));
  return new Promise((resolve) => {
    const dialog: FileDialog = {
      options: args.at(-1) as Electron.OpenDialogOptions,
      choose(filePaths) {
        openFileDialogs.splice(openFileDialogs.indexOf(dialog), 1);
        returnFocus();
        resolve({ canceled: filePaths.length === 0, filePaths });
      },
    };
    openFileDialogs.push(dialog);
  });
}

export async function showSaveDialog(
  ...args: [Electron.BaseWindow, Electron.SaveDialogOptions] | [Electron.SaveDialogOptions]
): Promise<Electron.SaveDialogReturnValue> {
  const { defaultPath, title } = args.at(-1) as Electron.SaveDialogOptions;
  const { canceled, filePaths } = await showOpenDialog({ defaultPath, title });
  return { canceled, filePath: filePaths[0] ?? '' };
}

export const dialog = electronModule('dialog', {
  showMessageBox,
  showMessageBoxSync,
  showOpenDialog,
  showSaveDialog,
  showErrorBox: (title: string, content: string) => void errorBoxes.push({ title, content }),
});
