/*
 * Keeps the listeners that an application sets for a session's requests, and puts requests to
 * them. The application uses the instance properties, which store or remove a listener with its
 * compiled filter and then report the change through the constructor's callback. The rest of the
 * shell uses the static methods, which don't appear on the instance. `ask` tests a request against
 * the filter before it calls the listener.
 */
import { ElectronObject, oneTime } from '../electronObject.ts';
import { guarded } from '../state.ts';

/** The details that each hook gets, and its answer. Hooks without an answer only watch. */
interface Hooks {
  onBeforeRequest: [Electron.OnBeforeRequestListenerDetails, Electron.CallbackResponse];
  onBeforeSendHeaders: [Electron.OnBeforeSendHeadersListenerDetails, Electron.BeforeSendResponse];
  onSendHeaders: [Electron.OnSendHeadersListenerDetails, undefined];
  onHeadersReceived: [Electron.OnHeadersReceivedListenerDetails, Electron.HeadersReceivedResponse];
  onBeforeRedirect: [Electron.OnBeforeRedirectListenerDetails, undefined];
  onResponseStarted: [Electron.OnResponseStartedListenerDetails, undefined];
  onCompleted: [Electron.OnCompletedListenerDetails, undefined];
  onErrorOccurred: [Electron.OnErrorOccurredListenerDetails, undefined];
}
type HookName = keyof Hooks;
/** Details of a request. The stand-in doesn't offer `uploadData`. */
export type RequestDetails = Omit<Electron.OnBeforeRequestListenerDetails, 'uploadData'>;

type Listener<H extends HookName> = (
  details: Hooks[H][0],
  callback: (answer: Hooks[H][1]) => void,
) => void;
type Filter = Electron.WebRequestFilter;
type Setting<H extends HookName> =
  [listener: Listener<H> | null] | [filter: Filter, listener: Listener<H> | null];

interface Hook {
  matches(details: RequestDetails): boolean;
  listener: Listener<HookName>;
}

/**
 * Must name the hooks whose answer is `undefined` in `Hooks`. For any other hook, `ask` returns a
 * promise that waits for the callback.
 */
const WATCHERS: readonly HookName[] = [
  'onSendHeaders',
  'onBeforeRedirect',
  'onResponseStarted',
  'onCompleted',
  'onErrorOccurred',
];

type Supported = Pick<Electron.WebRequest, HookName>;

/** The application's hooks for the requests of a session. As in Electron, each has one listener. */
export class WebRequest extends ElectronObject implements Supported {
  /**
   * Private methods exist before fields are initialized, so `#setter` can be called here. The
   * functions it returns read `#hooks` only when they are called.
   */
  readonly onBeforeRequest = this.#setter('onBeforeRequest');
  readonly onBeforeSendHeaders = this.#setter('onBeforeSendHeaders');
  readonly onSendHeaders = this.#setter('onSendHeaders');
  readonly onHeadersReceived = this.#setter('onHeadersReceived');
  readonly onBeforeRedirect = this.#setter('onBeforeRedirect');
  readonly onResponseStarted = this.#setter('onResponseStarted');
  readonly onCompleted = this.#setter('onCompleted');
  readonly onErrorOccurred = this.#setter('onErrorOccurred');
  #hooks = new Map<HookName, Hook>();
  #changed: () => void;

  constructor(changed: () => void) {
    super();
    this.#changed = changed;
  }

  static isIdle(hooks: WebRequest): boolean {
    return hooks.#hooks.size === 0;
  }
  static has(hooks: WebRequest, ...names: HookName[]): boolean {
    return names.some((name) => hooks.#hooks.has(name));
  }

  /** Calls a hook and waits for its answer. Returns undefined at once if the hook isn't set or only watches. */
  static ask<H extends HookName>(
    hooks: WebRequest,
    name: H,
    details: RequestDetails & Omit<Hooks[H][0], 'uploadData'>,
  ): Promise<Hooks[H][1] | undefined> | undefined {
    const hook = hooks.#hooks.get(name);
    if (!hook?.matches(details)) return undefined;
    // What the listener throws doesn't reach the caller of `ask`, and the promise below never
    // rejects: it waits until the listener answers.
    const tell = (answer: () => void) => guarded(() => hook.listener(details as never, answer));
    if (WATCHERS.includes(name)) return void tell(() => {});
    return new Promise((resolve) => tell(oneTime(resolve as () => void)));
  }

  #setter<H extends HookName>(name: H) {
    return (...setting: Setting<H>): void => {
      const listener = setting.at(-1) as Listener<HookName> | null;
      const filter = setting.length === 2 ? setting[0] : undefined;
      // `toTest` throws on an invalid pattern before anything is stored, so an earlier listener
      // then stays in place.
      if (listener) this.#hooks.set(name, { matches: toTest(filter), listener });
      else this.#hooks.delete(name);
      this.#changed();
    };
  }
}

/**
 * Missing or empty `urls` let every address through, and `excludeUrls` win over `urls`.
 */
function toTest(filter: Filter | undefined): Hook['matches'] {
  if (!filter) return () => true;
  const { types, urls = [], excludeUrls = [] } = filter;
  const wanted = urls.map(toPattern);
  const unwanted = excludeUrls.map(toPattern);
  return ({ url, resourceType }) =>
    (!types || types.some((type) => type === resourceType)) &&
    (wanted.length === 0 || wanted.some((pattern) => pattern.test(url))) &&
    !unwanted.some((pattern) => pattern.test(url));
}

/**
 * Converts a pattern `scheme://host:port/path`, in which each part may contain stars. `*.` before a host also matches
 * the host itself.
 */
function toPattern(text: string): RegExp {
  if (text === '<all_urls>') return /^/;
  const [, scheme = '', host = '', port = '', path = ''] =
    /^([^:]+):\/\/([^/]*?)(:[\d*]+)?(\/.*)?$/s.exec(text) ?? [];
  if (!scheme) throw new TypeError(`Invalid url pattern ${text}`);
  const schemes = scheme === '*' ? '(https?|wss?)' : RegExp.escape(scheme);
  const [subdomains, name] = host.startsWith('*.') ? ['([^/]*\\.)?', host.slice(2)] : ['', host];
  const hosts = subdomains + withStars(name, '[^/]*');
  // Without a port, or with `:*`, any port fits.
  const ports = port === '' || port === ':*' ? '(:\\d+)?' : port;
  return new RegExp(`^${schemes}://${hosts}${ports}${withStars(path || '/*', '.*')}$`, 's');
}

/**
 * Escapes the text between the stars, so that a dot in a host matches only a dot.
 */
const withStars = (text: string, any: string) => text.split('*').map(RegExp.escape).join(any);
