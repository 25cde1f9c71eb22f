import { type BaseWindow, BrowserWindow, session } from 'electron';
import { pageAddress } from '../../util/html.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import { markWebviewPopupWindow } from '../../windows/registry.ts';
import { removeSessionPreloads } from '../../windows/sessionPreloads.ts';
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
  const window = makeWindow(parent, payload, PROMPT_COLORS[theme].card);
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

function makeWindow(
  parent: BaseWindow,
  payload: SshPromptPayload,
  backgroundColor: string,
): BrowserWindow {
  const promptSession = session.fromPartition(PROMPT_PARTITION);
  removeSessionPreloads(promptSession);
  const window = new BrowserWindow({
    parent,
    modal: true,
    show: false,
    useContentSize: true,
    width: PAGE_WIDTH,
    height: pageHeight(payload),
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    title: `SSH: ${payload.label}`,
    backgroundColor,
    webPreferences: {
      session: promptSession,
      preload: getPageScriptPath('sshPrompt'),
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      devTools: false,
    },
  });
  // The application's hooks for new pages have put theirs back.
  removeSessionPreloads(promptSession);
  markWebviewPopupWindow(window);
  if (process.platform !== 'darwin') window.removeMenu();
  window.on('page-title-updated', (event) => event.preventDefault());
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', (event) => event.preventDefault());
  return window;
}
