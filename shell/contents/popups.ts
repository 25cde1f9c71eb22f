import type { WebFrameMain } from 'electron';
import type { ElectronObject } from '../electronObject.ts';
import type { WindowRequest } from '../page/openings.ts';
import type { OpenedWindow } from '../page/page.ts';
import { guarded, later } from '../state.ts';

type OpenHandler = Parameters<Electron.WebContents['setWindowOpenHandler']>[0];
type Answer = ReturnType<OpenHandler>;
export type PopupOptions = Electron.BrowserWindowConstructorOptions & {
  webContents?: Electron.WebContents;
};

/** Electron's names for window features that HTML names otherwise. */
const ELECTRON_NAMES: Record<string, string> = { left: 'x', top: 'y' };
const IS_LENGTH = /^(x|y|width|height|m(in|ax)(Width|Height))$/;

let openWindow: (options: PopupOptions) => Electron.BrowserWindow;

/** Sets the function that opens a window, since `windows` imports `contents` and not the other way round. */
export function openPopupsWith(open: typeof openWindow): void {
  openWindow = open;
}

/** Creates the `webContents` of a new window, from the page that Chromium has opened or a new one. */
type MakeContents = (
  preferences: Electron.WebPreferences,
  opener: WindowRequest['opener'],
  window: OpenedWindow | undefined,
) => { webContents: Electron.WebContents; load(url: string): void };

/** The windows that a page opens, if the application allows it. */
export class Popups {
  handler: OpenHandler | undefined;
  #contents: ElectronObject;
  #makeContents: MakeContents;
  /** The handler's answers for windows that haven't opened yet. */
  #answers = new WeakMap<WindowRequest, Answer>();
  #named = new Map<string, Electron.WebContents>();

  constructor(contents: ElectronObject, makeContents: MakeContents) {
    this.#contents = contents;
    this.#makeContents = makeContents;
  }

  mayOpen(request: WindowRequest): boolean {
    // The window exists already, and only navigates.
    if (this.#named.has(request.frameName)) return true;
    let answer: Answer | undefined = { action: 'allow' };
    if (this.handler) {
      answer = undefined;
      guarded(() => {
        answer = this.handler?.(describe(request));
      });
    }
    if (answer?.action !== 'allow') return false;
    this.#answers.set(request, answer);
    return true;
  }

  open(request: WindowRequest, opened?: OpenedWindow): void {
    const answer = this.#answers.get(request);
    if (answer?.action !== 'allow') return;
    const { overrideBrowserWindowOptions = {}, createWindow, outlivesOpener = false } = answer;
    const { url, frameName, features, opener } = request;
    const options: PopupOptions = {
      show: true,
      width: 800,
      height: 600,
      ...parseFeatures(features),
      ...overrideBrowserWindowOptions,
    };
    const preferences = options.webPreferences ?? {};
    const { webContents, load } = this.#makeContents(preferences, opener, opened);
    this.#follow(frameName, webContents, outlivesOpener);
    if (createWindow) {
      if (createWindow({ ...options, webContents } as PopupOptions) !== webContents) {
        throw new Error(
          'Invalid webContents. Created window should be connected to webContents passed with options object.',
        );
      }
    } else {
      const window = openWindow({ ...options, webContents });
      const { disposition, referrer } = describe(request);
      const details = { url, frameName, options, disposition, referrer };
      this.#contents.emit('did-create-window', window, details);
    }
    // The page runs only now, as the application prepares it in the event.
    load(url);
  }

  #follow(name: string, popup: Electron.WebContents, outlivesOpener: boolean): void {
    if (name && name !== '_blank') this.#named.set(name, popup);
    const close = () => later(() => popup.isDestroyed() || popup.close());
    if (!outlivesOpener) this.#contents.once('destroyed', close);
    popup.once('destroyed', () => {
      if (this.#named.get(name) === popup) this.#named.delete(name);
      this.#contents.off('destroyed', close);
    });
  }
}

/** Converts window features such as "width=300,left=10,resizable=no" to options. */
function parseFeatures(features: string): PopupOptions {
  const options: Record<string, unknown> = {};
  for (const feature of features.split(',')) {
    const [name = '', value = ''] = feature.split('=').map((part) => part.trim());
    const key = ELECTRON_NAMES[name] ?? name;
    if (IS_LENGTH.test(key)) options[key] = Number.parseInt(value, 10) || 0;
    else if (key) options[key] = !/^(no|false|0)$/.test(value);
  }
  return options;
}

function describe(request: WindowRequest): Electron.HandlerDetails {
  const { url, frameName, features, disposition } = request;
  const policy = 'strict-origin-when-cross-origin';
  const referrer: Electron.Referrer = { url: referrerOf(request), policy };
  return { url, frameName, features, disposition, referrer };
}

/** The address of the frame that opens the window, as the window's request carries it. */
function referrerOf({ url, features, opener }: WindowRequest): string {
  let frame: Pick<WebFrameMain, 'url' | 'parent'> | null = opener;
  while (frame?.url === 'about:srcdoc') frame = frame.parent;
  const own = URL.parse(frame?.url ?? '');
  const { protocol, origin } = URL.parse(url) ?? {};
  const isSecret = own?.protocol === 'https:' && protocol !== 'https:';
  if (!own?.protocol.startsWith('http') || isSecret || /\bnoreferrer\b/.test(features)) return '';
  own.hash = '';
  return origin === own.origin ? own.href : `${own.origin}/`;
}
