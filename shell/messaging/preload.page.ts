import { createCodec } from '../page/codec.ts';
import { createWaiting } from './waiting.page.ts';
import { joinWorlds } from './worlds.page.ts';

/** What the shell passes to the preload scripts of a page. */
interface PreloadSettings {
  /** Name of the function that pauses the page for the shell, and of the event that connects the worlds. */
  stop: string;
  /** Name of the function that sends text to the shell. */
  binding: string;
  /** Name of the function by which the shell sends text to the page. */
  receiver: string;
  /** Name of the function that waits for code in the page's own world. */
  waitInPage: string;
  argv: string[];
  platform: string;
}

type Listener = (event: object, ...args: unknown[]) => void;

/**
 * Time that a page waits for an answer in a loop, long enough for a quick answer on a busy machine. After that it
 * pauses, which uses no processor time, but loses messages of frames in other processes.
 */
const ANSWER_MS = 2_000;
/** Time that a page's first script waits for code of a preload script. */
const CODE_MS = 5_000;

/** Creates what `require("electron")` and `process` are in a preload script. */
export function preparePreload(settings: PreloadSettings, askAgain: (question: object) => unknown) {
  const { stop: stopName, binding, receiver, waitInPage, argv, platform } = settings;
  const globals = globalThis as unknown as Record<string, unknown>;
  const sendText = globals[binding] as (text: string) => void;
  delete globals[binding];
  const codec = createCodec(
    (bytes) => bytes.toBase64(),
    (text) => Uint8Array.fromBase64(text),
  );

  const listeners = new Map<string, { listener: Listener; run: Listener }[]>();
  const pending = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;

  const send = (message: object) => sendText(codec.encode(message));
  const expectReply = () => {
    lastId += 1;
    const waiting = Promise.withResolvers<unknown>();
    pending.set(lastId, waiting);
    return { id: lastId, promise: waiting.promise };
  };

  /** Pauses the page until the shell has set the answer. */
  const stop = {
    [stopName](call: { file?: File; answer?: string }) {
      // biome-ignore lint/suspicious/noDebugger: the shell answers here, in the same turn
      debugger;
      return call.answer;
    },
  }[stopName] as (call: { file?: File }) => string | undefined;
  const wait = createWaiting();
  /** The number is random, since frames of the same process wait, too. */
  const announce = (request: object) => {
    const call = Math.random();
    send({ ...request, call });
    return call;
  };
  const isBlank = location.href.startsWith('about:blank');
  /**
   * Whether the page can be paused. While Chromium is replacing the document, a pause would crash a page that
   * navigates. Then a dialog does no harm, except in other frames, where it could end Chromium.
   */
  const mayStop = () => document.documentElement !== null || (self !== top && !isBlank);
  const ask = (request: object, file?: File) => {
    const call = announce(request);
    const answer = waitFor(call, file) ?? (mayStop() ? stop({ file }) : undefined) ?? repeat(call);
    return typeof answer === 'string' ? codec.decode(answer) : undefined;
  };
  /** The shell can find a file only while the page is paused, and can't reach a new window before it runs. */
  const waitFor = (call: number, file?: File) => {
    const answer = file || isBlank ? undefined : wait(call, ANSWER_MS);
    if (answer) send({ kind: 'over', call });
    return answer?.value;
  };
  /** Asks again by a dialog: a page can't be paused while another frame of its process is, or while it navigates. */
  const repeat = (call: number) => {
    const answer = askAgain({ ask: 'call', call });
    send({ kind: 'over', call });
    return answer;
  };

  /** Real message ports, which the page can use. The shell gets their messages. */
  const ports = new Map<number, MessagePort>();
  const openPort = (port: number) => {
    const { port1, port2 } = new MessageChannel();
    ports.set(port, port1);
    port1.onmessage = ({ data }) => send({ kind: 'port', port, data });
    return port2;
  };

  /** The parts of a long message so far. */
  let begun = '';
  Object.defineProperty(globalThis, receiver, {
    value: (part: string, isLast: boolean) => {
      begun += part;
      if (!isLast) return;
      const text = begun;
      begun = '';
      const message = codec.decode(text) as
        | { channel: string; args: unknown[]; ports: number[] }
        | { port: number; data: unknown }
        | { closed: number }
        | { reply: number; value?: unknown; error?: unknown };
      if ('channel' in message) {
        const event = { sender: ipcRenderer, ports: message.ports.map(openPort) };
        for (const { run } of [...(listeners.get(message.channel) ?? [])]) {
          run(event, ...message.args);
        }
        return;
      }
      if ('port' in message) {
        ports.get(message.port)?.postMessage(message.data);
        return;
      }
      if ('closed' in message) {
        ports.get(message.closed)?.close();
        ports.delete(message.closed);
        return;
      }
      const waiting = pending.get(message.reply);
      pending.delete(message.reply);
      const { error } = message;
      if (error === undefined) waiting?.resolve(message.value);
      else waiting?.reject(typeof error === 'string' ? new Error(error) : error);
    },
  });

  const add = (channel: string, listener: Listener, run = listener) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), { listener, run }]);
    return ipcRenderer;
  };
  const remove = (channel: string, listener: Listener) => {
    const known = listeners.get(channel) ?? [];
    const index = known.findLastIndex((entry) => entry.listener === listener);
    listeners.set(channel, index < 0 ? known : known.toSpliced(index, 1));
    return ipcRenderer;
  };
  const ipcRenderer = {
    on: (channel: string, listener: Listener) => add(channel, listener),
    once: (channel: string, listener: Listener) =>
      add(channel, listener, (event, ...args) => {
        remove(channel, listener);
        listener(event, ...args);
      }),
    setMaxListeners: () => ipcRenderer,
    removeListener: remove,
    off: remove,
    removeAllListeners(channel: string) {
      listeners.delete(channel);
      return ipcRenderer;
    },
    send: (channel: string, ...args: unknown[]) => send({ kind: 'send', channel, args }),
    sendSync: (channel: string, ...args: unknown[]) => ask({ kind: 'sync', channel, args }),
    async invoke(channel: string, ...args: unknown[]) {
      const { id, promise } = expectReply();
      send({ kind: 'invoke', id, channel, args });
      return promise;
    },
  };

  const runEarly = (code: string) => {
    const call = announce({ kind: 'early', code });
    const answer = (globals[waitInPage] as typeof wait)(call, CODE_MS);
    send({ kind: 'over', call });
    return answer;
  };
  const run = (code: string, world: number, userGesture: boolean): unknown => {
    // A blank page has no scripts.
    const isEarly = world === 0 && !document.documentElement && !isBlank;
    const answer = isEarly ? runEarly(code) : undefined;
    if (answer) return answer.value;
    const { id, promise } = expectReply();
    send({ kind: 'run', id, code, world, userGesture });
    return promise;
  };

  const sheets = new Map<string, CSSStyleSheet>();
  let lastSheet = 0;

  const node = document.createElement('a');
  const expose = joinWorlds(node, 'to-page', 'to-preload');
  document.dispatchEvent(new MouseEvent(stopName, { relatedTarget: node }));

  const electron = {
    ipcRenderer,
    contextBridge: {
      exposeInMainWorld: expose,
    },
    webFrame: {
      getZoomFactor: () => devicePixelRatio,
      executeJavaScript: (code: string, userGesture = false) => run(code, 0, userGesture),
      async executeJavaScriptInIsolatedWorld(
        world: number,
        scripts: { code: string }[],
        userGesture = false,
      ) {
        const results = scripts.map(({ code }) => run(code, world, userGesture));
        return (await Promise.all(results)).at(-1);
      },
      insertCSS(css: string, { cssOrigin = 'author' } = {}) {
        const sheet = new CSSStyleSheet();
        // User styles have less weight than the page's, but more if they are important. A layer has the same effect.
        sheet.replaceSync(cssOrigin === 'user' ? `@layer{${css}}` : css);
        document.adoptedStyleSheets.push(sheet);
        const key = `${++lastSheet}`;
        sheets.set(key, sheet);
        return key;
      },
      removeInsertedCSS(key: string) {
        const kept = document.adoptedStyleSheets.filter((sheet) => sheet !== sheets.get(key));
        document.adoptedStyleSheets = kept;
        sheets.delete(key);
      },
    },
    webUtils: {
      getPathForFile: (file: File) => ask({ kind: 'path' }, file) as string,
    },
  };
  return {
    process: {
      argv,
      platform,
      type: 'renderer',
      isMainFrame: self === top,
      contextIsolated: true,
      env: {},
    },
    require(name: string) {
      if (name === 'electron') return electron;
      throw new Error(`module not found: ${name}`);
    },
  };
}
