import { createCodec } from '../page/codec.ts';
import { createWaiting } from './waiting.page.ts';
import { joinWorlds } from './worlds.page.ts';

/** What the shell tells a preload script about its page and the ways to the main process. */
export interface PreloadSettings {
  /** Names the function that stops for the shell, and marks the handshake between the worlds. */
  stop: string;
  /** Name of the function that sends a text to the shell. */
  binding: string;
  /** Name of the function that the shell calls with a text. */
  receiver: string;
  /** Name of the function that waits in the page's own world for code. */
  waitInPage: string;
  argv: string[];
  platform: string;
}

type Listener = (event: object, ...args: unknown[]) => void;

/** How long a page waits for an answer in a loop before it stops, which costs no computing time. */
const ANSWER_MS = 500;
/** How long the page's first script waits at most for code that a preload runs before it. */
const CODE_MS = 5_000;

/** Makes what `require("electron")` and `process` give a preload script. */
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

  /** Stands still until the shell has put in its answer. */
  const stop = {
    [stopName](call: { file?: File; answer?: string }) {
      // biome-ignore lint/suspicious/noDebugger: the shell answers here, in the same turn
      debugger;
      return call.answer;
    },
  }[stopName] as (call: { file?: File }) => string | undefined;
  const wait = createWaiting();
  /** The number is found in no other document, whose frame may be waiting in the same process. */
  const announce = (request: object) => {
    const call = Math.random();
    send({ ...request, call });
    return call;
  };
  const isBlank = location.href.startsWith('about:blank');
  /**
   * Not while the document is only being put in its place: a page that moves on then would crash. A
   * dialog does no harm there, except in other frames, where it could end the whole engine.
   */
  const mayStop = () => document.documentElement !== null || (self !== top && !isBlank);
  const ask = (request: object, file?: File) => {
    const call = announce(request);
    const answer = waitFor(call, file) ?? (mayStop() ? stop({ file }) : undefined) ?? repeat(call);
    return typeof answer === 'string' ? codec.decode(answer) : undefined;
  };
  /** The shell finds a file only in a stop, and reaches a new window only once that goes on. */
  const waitFor = (call: number, file?: File) => {
    const answer = file || isBlank ? undefined : wait(call, ANSWER_MS);
    if (answer) send({ kind: 'over', call });
    return answer?.value;
  };
  /** Nothing stops while another frame of the process does, or while the page is being left. */
  const repeat = (call: number) => {
    const answer = askAgain({ ask: 'call', call });
    send({ kind: 'over', call });
    return answer;
  };

  /** A real port, which the page may pass on: the shell stands at its other end. */
  const ports = new Map<number, MessagePort>();
  const openPort = (port: number) => {
    const { port1, port2 } = new MessageChannel();
    ports.set(port, port1);
    port1.onmessage = ({ data }) => send({ kind: 'port', port, data });
    return port2;
  };

  /** What has come of a long message. */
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
    // A blank page has no first script that this would have to come before.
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
        // In a layer, rules lose to the page's own and important ones win, as a user's styles do.
        sheet.replaceSync(cssOrigin === 'user' ? `@layer{${css}}` : css);
        document.adoptedStyleSheets.push(sheet);
        const key = `${++lastSheet}`;
        sheets.set(key, sheet);
        return key;
      },
      removeInsertedCSS(key: string) {
        sheets.get(key)?.replaceSync('');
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
