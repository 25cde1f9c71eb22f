import { EventEmitter } from 'node:events';
import { queryObjects } from 'node:v8';
import { app } from '../app/app.ts';
import { type Run, run } from '../app/runFacts.ts';
import { WebContents, webContents } from '../contents/contents.ts';
import { ElectronObject } from '../electronObject.ts';
import { ipcMain } from '../messaging/ipc.ts';
import { testAuthorities } from '../session/certificates.ts';
import { type DeviceKind, devices } from '../session/devices.ts';
import { addAuthenticator, removeAuthenticators } from '../session/passkeys.ts';
import { startupPhases } from '../startup.ts';
import { state } from '../state.ts';
import { errorBoxes, nextBoxAnswers, openBoxes, openFileDialogs } from '../system/dialog.ts';
import { nativeTheme } from '../system/nativeTheme.ts';
import { shownNotifications } from '../system/notification.ts';
import { powerMonitor } from '../system/powerMonitor.ts';
import { opened, opening } from '../system/systemShell.ts';
import { menuCommands } from '../windows/menuCommands.ts';
import { BaseWindow } from '../windows/windows.ts';
import {
  type Button,
  clickWindow,
  type Dragged,
  dragOver,
  drop,
  movePointer,
  pageAt,
  pressKeys,
  pressPointer,
  releasePointer,
  turnWheel,
  typeText,
  wheelZoom,
} from './input.ts';
import { windowPicture } from './picture.ts';

function contentsOf(id: number): WebContents {
  const contents = webContents.fromId(id);
  if (!contents) throw new Error(`There is no page ${id}`);
  return contents;
}

function windowOf(id: number): BaseWindow {
  const window = BaseWindow.fromId(id);
  if (!window) throw new Error(`There is no window ${id}`);
  return window;
}

async function heapOfPage(contents: WebContents): Promise<number> {
  const page = WebContents.pageOf(contents);
  await page.send('HeapProfiler.collectGarbage');
  return (await page.send('Runtime.getHeapUsage')).usedSize;
}

/** What a user can do with a window. */
type WindowAct = 'focus' | 'minimize' | 'restore' | 'maximize' | 'unmaximize' | 'close';

let letOpen = () => {};

/** The commands that a test can send to a running application. */
export const commands = {
  windows: () =>
    BaseWindow.getAllWindows().map((window) => ({
      id: window.id,
      title: window.getTitle(),
      bounds: window.getBounds(),
      visible: window.isVisible(),
      focused: window.isFocused(),
      minimized: window.isMinimized(),
      maximized: window.isMaximized(),
      fullScreen: window.isFullScreen(),
    })),
  pages: () =>
    webContents.getAllWebContents().map((contents) => ({
      id: contents.id,
      url: contents.getURL(),
      title: contents.getTitle(),
      loading: contents.isLoading(),
    })),
  frames: (page: number) => contentsOf(page).mainFrame.framesInSubtree.map(({ url }) => url),
  evaluate: (page: number, code: string, userGesture: boolean) =>
    contentsOf(page).executeJavaScript(code, userGesture),
  /** Crashes a page's renderer process. */
  crash: (page: number) => WebContents.pageOf(contentsOf(page)).post('Page.crash'),
  act: (window: number, act: WindowAct) => windowOf(window)[act](),
  setBounds: (window: number, bounds: Partial<Electron.Rectangle>) =>
    windowOf(window).setBounds(bounds),
  click: (window: number, x: number, y: number, button?: Button) =>
    clickWindow(windowOf(window), x, y, button),
  /** Presses a button until `pointerUp`. Meanwhile its page gets all pointer events. */
  pointerDown: (window: number, x: number, y: number, button?: Button) =>
    pressPointer(windowOf(window), x, y, button),
  pointerMove: (window: number, x: number, y: number) => movePointer(windowOf(window), x, y),
  pointerUp: (x: number, y: number) => releasePointer(x, y),
  wheel: (window: number, x: number, y: number, deltaX: number, deltaY: number, held?: 'Control') =>
    turnWheel(windowOf(window), x, y, deltaX, deltaY, held),
  /** The id of the topmost page at this point. */
  pageAt: (window: number, x: number, y: number) => pageAt(windowOf(window), x, y),
  /** Drags something from another program over a window, until `drop`. */
  dragOver: (window: number, x: number, y: number, dragged?: Dragged) =>
    dragOver(windowOf(window), x, y, dragged),
  drop,
  /** Turns the mouse wheel while Ctrl is held. */
  zoomWheel: (page: number, direction: 'in' | 'out') => wheelZoom(contentsOf(page), direction),
  press: (keys: string) => pressKeys(keys),
  type: (text: string) => typeText(text),
  picture: async (window: number) => (await windowPicture(windowOf(window))).toString('base64'),
  /** Makes certificates valid that this authority has signed. */
  trust: (authority: string) => void testAuthorities.push(authority),
  /** Plugs in a simulated device that pages can ask for. */
  plugIn: <K extends DeviceKind>(kind: K, device: Parameters<typeof devices.plugIn<K>>[1]) =>
    devices.plugIn(kind, device),
  unplug: (kind: DeviceKind, id: string) => devices.unplug(kind, id),
  addAuthenticator: (page: number, transport: 'usb' | 'internal') =>
    addAuthenticator(WebContents.pageOf(contentsOf(page)), transport),
  removeAuthenticators: (page: number) =>
    removeAuthenticators(WebContents.pageOf(contentsOf(page))),
  boxes: () =>
    openBoxes.map(({ options, window }) => ({
      title: options.title ?? '',
      message: options.message,
      detail: options.detail ?? '',
      buttons: options.buttons ?? ['OK'],
      checkbox: options.checkboxLabel,
      window: window?.id,
    })),
  answerBox: (button: string) => {
    for (const box of openBoxes) {
      const index = (box.options.buttons ?? ['OK']).indexOf(button);
      if (index >= 0) return box.answer(index);
    }
    throw new Error(`No open box has a button "${button}"`);
  },
  /** Chooses the button for the next message box that blocks the main process. */
  answerComingBox: (button: string) => void nextBoxAnswers.push(button),
  errorBoxes: () => errorBoxes,
  /** Whether the application has a handler for calls of pages on a channel, or a listener for their messages. */
  isHeard: (channel: string, isCall: boolean) =>
    isCall ? ipcMain.handlerOf(channel) !== undefined : ipcMain.listenerCount(channel) === 1,
  /** Answers the oldest open file dialog. Returns false if there is none. */
  chooseFiles: (paths: string[]) => {
    const [picker] = openFileDialogs;
    picker?.choose(paths);
    return picker !== undefined;
  },
  opened: () => opened,
  /** Delays `shell.openExternal` until `letOpen`. */
  holdOpening: () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    opening.held = promise;
    letOpen = resolve;
  },
  letOpen: () => letOpen(),
  notifications: () => shownNotifications.map(({ title, body }) => ({ title, body })),
  setDark: (dark: boolean) => {
    nativeTheme.systemIsDark = dark;
    nativeTheme.emit('updated');
  },
  wakeUp: () => void powerMonitor.emit('resume'),
  lockScreen: (isLocked: boolean) => powerMonitor.setLocked(isLocked),
  /** Changes the application's macOS permissions. */
  setGrants: (grants: Partial<Run['grants']>) => void Object.assign(run.grants, grants),
  activate: () => void app.emit('activate', {}, BaseWindow.getAllWindows().length > 0),
  openUrl: (url: string) => void app.emit('open-url', { preventDefault() {} }, url),
  startupPhases,
  /** Counts objects and memory after a garbage collection, which `queryObjects` causes. */
  left: async () => {
    // Electron's objects are counted apart, as the search for emitters ends at a proxy among their prototypes.
    const [emitters = 0, objects = 0] = [EventEmitter, ElectronObject].map((type) =>
      queryObjects(type, { format: 'count' }),
    );
    const sessions = state.engine?.browser.sessionCount ?? 0;
    const heap = process.memoryUsage().heapUsed / 1024;
    const inPages = await Promise.all(webContents.getAllWebContents().map(heapOfPage));
    return {
      emitters: emitters + objects,
      sessions,
      'KB of heap': heap,
      'KB in pages': inPages.reduce((sum, bytes) => sum + bytes, 0) / 1024,
    };
  },
  quit: () => app.quit(),
  crashEngine: () => state.engine?.browser.post('Browser.crash'),
  ...menuCommands,
} satisfies Record<string, (...args: never[]) => unknown>;

export type Commands = typeof commands;

interface Request {
  id: number;
  command: keyof Commands;
  args: never[];
}

/** Handles commands of the test that has started this process. The channel doesn't keep the process alive. */
export function listenToDriver(): void {
  if (!process.send) return;
  process.on('message', async ({ id, command, args }: Request) => {
    try {
      const run = commands[command] as (...args: never[]) => unknown;
      tellDriver({ id, result: await run(...args) });
    } catch (error) {
      tellDriver({ id, error: (error as Error).message });
    }
  });
  // The test has ended, so the application must end, too.
  process.on('disconnect', () => app.exit(1));
  process.channel?.unref();
}

export function tellDriver(message: object, sent: () => void = () => {}): void {
  if (process.connected) process.send?.(message, sent);
  else sent();
}
