import type { BaseWindow, BrowserWindow } from 'electron';
import { pageAddress } from '../../util/html.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import { createDialogWindow } from '../../windows/dialogWindow.ts';
import { isLightTheme } from '../../windows/theme.ts';
import {
  CANCEL_PROMPT,
  SHOW_PROMPT,
  type SshPromptPayload,
  SUBMIT_ANSWER,
} from './promptMessages.ts';
import { PAGE_WIDTH, PROMPT_COLORS, pageHeight, promptPage } from './promptPage.ts';

/** Session of the prompt windows. It exists in memory only, so that no secret reaches the disk. */
const PROMPT_PARTITION = 'ssh-prompt';

const promptWindows = new Set<BrowserWindow>();

/**
 * Asks for a secret in a small modal window. Resolves once that has closed, with the user's answer, or with undefined
 * if the user has cancelled or the signal was aborted.
 */
export async function askSecret(
  parent: BaseWindow,
  payload: SshPromptPayload,
  signal: AbortSignal,
): Promise<string | undefined> {
  const theme = isLightTheme() ? 'light' : 'dark';
  const window = createDialogWindow(PROMPT_PARTITION, {
    parent,
    modal: true,
    width: PAGE_WIDTH,
    height: pageHeight(payload),
    title: `SSH: ${payload.label}`,
    backgroundColor: PROMPT_COLORS[theme].card,
    webPreferences: { preload: getPageScriptPath('sshPrompt') },
  });
  const contents = window.webContents;
  let ending: { answer?: string; failed?: true } | undefined;
  const end = (how: NonNullable<typeof ending>) => {
    if (ending) return;
    ending = how;
    if (!window.isDestroyed()) window.close();
  };
  const cancel = () => end({});
  // Electron crashes if the prompt window is destroyed during or after the end of its parent.
  const vanish = () => window.destroy();

  promptWindows.add(window);
  const closed = Promise.withResolvers<void>();
  window.once('closed', () => {
    promptWindows.delete(window);
    signal.removeEventListener('abort', cancel);
    parent.off('close', vanish);
    closed.resolve();
  });
  signal.addEventListener('abort', cancel);
  parent.once('close', vanish);
  contents.ipc.handle(SUBMIT_ANSWER, (_event, answer: unknown) =>
    end(typeof answer === 'string' ? { answer } : {}),
  );
  contents.ipc.handle(CANCEL_PROMPT, cancel);
  // Sent after each load, since a reload empties the page.
  contents.on('did-finish-load', () => {
    contents.send(SHOW_PROMPT, payload);
    window.show();
  });
  // The user could neither answer a crashed page nor, on macOS, close it.
  contents.on('render-process-gone', () => end({ failed: true }));
  window.loadURL(pageAddress(promptPage(theme))).catch(() => end({ failed: true }));
  await closed.promise;
  if (ending?.failed) throw new Error("The ssh prompt window didn't load.");
  return ending?.answer;
}

/** Destroys all prompt windows. Call it before their parents are destroyed. */
export function destroyPromptWindows(): void {
  for (const window of [...promptWindows]) window.destroy();
}
