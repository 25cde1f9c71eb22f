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

/** In memory: nothing of a secret is kept. */
const PROMPT_PARTITION = 'ssh-prompt';

const promptWindows = new Set<BrowserWindow>();

/**
 * Asks for a secret in a small window over its parent. Gives what the user typed, or nothing when they
 * cancel or nobody waits any more, and only once the window has closed.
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
  // To end while the parent ends, or after it, would take the whole application down.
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
  // After a reload, too: it empties the page.
  contents.on('did-finish-load', () => {
    contents.send(SHOW_PROMPT, payload);
    window.show();
  });
  // What is left of it could neither be answered nor, as a sheet, be closed.
  contents.on('render-process-gone', () => end({ failed: true }));
  window.loadURL(pageAddress(promptPage(theme))).catch(() => end({ failed: true }));
  await closed.promise;
  if (ending?.failed) throw new Error("The ssh prompt window didn't load.");
  return ending?.answer;
}

/** Must come before their parents are destroyed. */
export function destroyPromptWindows(): void {
  for (const window of [...promptWindows]) window.destroy();
}
