import { Script } from 'node:vm';
import { codec } from '../page/codec.ts';
import type { EventOrder } from '../page/eventOrder.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import type { World } from '../page/worlds.ts';
import { guarded } from '../state.ts';
import { type IpcReceiver, ipcMain } from './ipc.ts';
import { MessagePortMain } from './ports.ts';
import { RECEIVER } from './preloadSource.ts';

/** A message of a preload script that needs no synchronous answer. */
type Message =
  | { kind: 'port'; port: number; data: unknown }
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'invoke'; channel: string; args: unknown[]; id: number }
  | { kind: 'run'; code: string; world: number; userGesture: boolean; id: number };

/** A question that blocks the page's renderer process until it is answered. */
export type Question =
  | { kind: 'sync'; channel: string; args: unknown[]; call: number }
  | { kind: 'path'; call: number }
  /** Runs code in the page's own world before the page's first script. */
  | { kind: 'early'; code: string; call: number };

export type PageMessage = Message | Question | { kind: 'over'; call: number };

/** The receivers of a document's messages. */
interface Receivers {
  contents: object;
  /** Receivers of this page only. They come before `ipcMain`. */
  own: IpcReceiver[];
}

/** Characters of a message that are sent in one command. Chromium accepts at most 100 MiB. */
const MAX_PART_CHARS = 8 * 1024 * 1024;

/** Bytes of a synchronous answer, which must fit into one command. */
const MAX_ANSWER_BYTES = 90 * 1024 * 1024;

function textOf(value: unknown, channel = ''): string {
  const text = JSON.stringify(codec.encode(value));
  if (Buffer.byteLength(text) <= MAX_ANSWER_BYTES) return text;
  // Otherwise the page would wait for ever.
  console.error(`The stand-in shell can't send such a long synchronous answer on '${channel}'.`);
  return textOf(undefined);
}

/** An expression that evaluates the code to a promise. This can't be done for statements. */
function promiseOf(code: string): string {
  const promise = `new Promise((resolve) => resolve(${code}\n))`;
  try {
    new Script(promise);
    return promise;
  } catch {
    const text = 'Before the first script of a page the stand-in shell runs expressions only';
    return `Promise.reject(new Error('${text}'))`;
  }
}

/** Finds the path of the file that a `path` question is about. */
type FindPath = () => Promise<string>;

/** The messages between the application and the preload scripts of one document. */
export class DocumentMessages {
  readonly frame: WebFrameMain;
  #page: Page;
  #world: World;
  #receivers: Receivers;
  /** Held while the document waits for an answer, as messages would arrive in the middle of its call. */
  #gate: EventOrder;
  /** Message ports of the document, by their numbers there. */
  #ports = new Map<number, MessagePortMain>();
  #lastPort = 0;
  #isOver = false;

  constructor(
    page: Page,
    frame: WebFrameMain,
    world: World,
    receivers: Receivers,
    gate: EventOrder,
  ) {
    this.frame = frame;
    this.#page = page;
    this.#world = world;
    this.#receivers = receivers;
    this.#gate = gate;
  }

  /** Called when the document is gone. */
  dispose(): void {
    this.#isOver = true;
    for (const port of this.#ports.values()) port.close();
    this.#ports.clear();
  }

  send(channel: string, args: unknown[], transfer: MessagePortMain[] = []): void {
    const ports = transfer.map((port) => this.#handOver(port));
    this.#tell({ channel, args, ports });
  }

  receive(message: Message): void {
    switch (message.kind) {
      case 'run':
        void this.#run(message);
        return;
      case 'port':
        this.#ports.get(message.port)?.postMessage(message.data);
        return;
      case 'send': {
        const event = this.#event();
        for (const ipc of this.#allReceivers) ipc.emit(message.channel, event, ...message.args);
        return;
      }
      case 'invoke':
        void this.#invoke(message.channel, message.args, message.id);
        return;
    }
  }

  /**
   * Answers a question with a JavaScript expression. `findPath` is needed for paths, and works only while the page is
   * paused.
   */
  async answer(question: Question, findPath?: FindPath): Promise<string> {
    switch (question.kind) {
      case 'sync':
        return textOf(await this.#answerSync(question.channel, question.args), question.channel);
      case 'path':
        return textOf((await findPath?.()) ?? '');
      case 'early':
        return promiseOf(question.code);
    }
  }

  get #allReceivers(): IpcReceiver[] {
    return [...this.#receivers.own, ipcMain];
  }

  #tell(message: object): void {
    const text = codec.encode(message);
    this.#gate.run(() => {
      if (this.#isOver) return;
      for (let at = 0; at < text.length; at += MAX_PART_CHARS) {
        const part = JSON.stringify(text.slice(at, at + MAX_PART_CHARS));
        const isLast = at + MAX_PART_CHARS >= text.length;
        this.#world.session.post('Runtime.evaluate', {
          expression: `${RECEIVER}(${part}, ${isLast})\n//# sourceURL=shell-internal:message`,
          uniqueContextId: this.#world.uniqueId,
        });
      }
    });
  }

  #handOver(port: MessagePortMain): number {
    this.#lastPort += 1;
    const id = this.#lastPort;
    this.#ports.set(id, port);
    // Later, so that the page knows the port before it gets a message for it.
    setImmediate(() => {
      MessagePortMain.listen(port, (data) => this.#tell({ port: id, data }));
      port.once('close', () => {
        if (this.#ports.delete(id)) this.#tell({ closed: id });
      });
    });
    return id;
  }

  #event() {
    const isOver = () => this.#isOver;
    const { frame } = this;
    return {
      type: 'frame',
      sender: this.#receivers.contents,
      ports: [],
      /** Null once the document is gone. */
      get senderFrame(): WebFrameMain | null {
        return isOver() ? null : frame;
      },
      reply: (channel: string, ...args: unknown[]) => {
        if (!isOver()) this.send(channel, args);
      },
    };
  }

  async #invoke(channel: string, args: unknown[], id: number): Promise<void> {
    const handler = this.#allReceivers
      .map((ipc) => ipc.handlerOf(channel))
      .find((found) => found !== undefined);
    try {
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      this.#tell({ reply: id, value: await handler(this.#event(), ...args) });
    } catch (error) {
      // Electron's own text, which developers search for.
      console.error(`Error occurred in handler for '${channel}':`, error);
      const text = `Error invoking remote method '${channel}': ${error}`;
      this.#tell({ reply: id, error: text });
    }
  }

  #answerSync(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve) => {
      const event = this.#event();
      Object.defineProperty(event, 'returnValue', { set: resolve });
      let isHeard = false;
      for (const ipc of this.#allReceivers) {
        guarded(() => {
          isHeard = ipc.emit(channel, event, ...args) || isHeard;
        });
      }
      if (!isHeard) resolve(undefined);
    });
  }

  /** Runs code in a world of the document, and tells the preload how it ended. */
  async #run({ code, world, userGesture, id }: Extract<PageMessage, { kind: 'run' }>) {
    try {
      const value = await this.#page.worlds.run(this.frame, [code], { world, userGesture });
      this.#tell({ reply: id, value });
    } catch (error) {
      this.#tell({ reply: id, error });
    }
  }
}
