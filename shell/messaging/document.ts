import { codec } from '../page/codec.ts';
import type { EventOrder } from '../page/eventOrder.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { copyResult, type World } from '../page/worlds.ts';
import { type IpcReceiver, ipcMain } from './ipc.ts';
import { MessagePortMain } from './ports.ts';
import { RECEIVER, RUN } from './preloadSource.ts';

interface Code {
  code: string;
  /** The same without the texts that are new for each document. */
  lasting: string;
  world: number;
  userGesture: boolean;
}

/** What a preload script says. A `call` stops its process until it is answered. */
export type PageMessage =
  | { kind: 'port'; port: number; data: unknown }
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'invoke'; channel: string; args: unknown[]; id: number }
  | ({ kind: 'run'; id: number; call?: number } & Code)
  | { kind: 'sync'; channel: string; args: unknown[]; call: number }
  | { kind: 'path'; call: number }
  | { kind: 'over'; call: number };

export type Question = Exclude<PageMessage, { kind: 'over' }> & { call: number };

/** Where a document's messages lead to. */
export interface Receivers {
  contents: object;
  /** Those of the frame and of its page, which come before `ipcMain`. */
  own: IpcReceiver[];
}

/** Finds the path of the file that a question is about. */
export type FindPath = () => Promise<string>;

/** The conversation with the preload scripts of one document, until that is gone. */
export class DocumentMessages {
  readonly frame: WebFrameMain;
  #page: Page;
  #world: World;
  #receivers: Receivers;
  /** Shut while the document's process stands in a call: evaluation would run in the middle of it. */
  #gate: EventOrder;
  /** Ports that the document holds, by the number it knows them by. */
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

  /** The document is gone. */
  end(): void {
    this.#isOver = true;
    for (const port of this.#ports.values()) port.close();
    this.#ports.clear();
  }

  send(channel: string, args: unknown[], transfer: MessagePortMain[] = []): void {
    const ports = transfer.map((port) => this.#handOver(port));
    this.#tell({ channel, args, ports });
  }

  receive(message: PageMessage): void {
    switch (message.kind) {
      case 'run':
        // The page may go while its code runs.
        this.#run(message).catch(() => {});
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
      case 'sync':
      case 'path':
      case 'over':
        // Questions, which the page waits for: `answer` has them.
        return;
    }
  }

  /** The answer to a question that the page waits for, as text. Paths are only found in a stop. */
  async answer(question: Question, findPath?: FindPath): Promise<string> {
    switch (question.kind) {
      case 'sync':
        return codec.encode(await this.#answerSync(question.channel, question.args));
      case 'path':
        return codec.encode((await findPath?.()) ?? '');
      case 'run':
        await this.#run(question, findPath !== undefined);
    }
    return codec.encode(undefined);
  }

  get #allReceivers(): IpcReceiver[] {
    return [...this.#receivers.own, ipcMain];
  }

  #tell(message: object): void {
    const text = codec.encode(message);
    this.#gate.run(() => {
      if (this.#isOver) return;
      this.#world.session.post('Runtime.evaluate', {
        expression: `${RECEIVER}(${JSON.stringify(text)})\n//# sourceURL=shell-internal:message`,
        uniqueContextId: this.#world.uniqueId,
      });
    });
  }

  #handOver(port: MessagePortMain): number {
    this.#lastPort += 1;
    const id = this.#lastPort;
    this.#ports.set(id, port);
    // Heard only after the page has been told of the port.
    setImmediate(() => MessagePortMain.listen(port, (data) => this.#tell({ port: id, data })));
    return id;
  }

  #event() {
    const isOver = () => this.#isOver;
    const { frame } = this;
    return {
      type: 'frame',
      sender: this.#receivers.contents,
      ports: [],
      /** Null once the document that spoke is gone. */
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
      const text = `Error invoking remote method '${channel}': ${error}`;
      this.#tell({ reply: id, error: text });
    }
  }

  #answerSync(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve) => {
      const event = this.#event();
      Object.defineProperty(event, 'returnValue', { set: resolve });
      const heard = this.#allReceivers.map((ipc) => ipc.emit(channel, event, ...args));
      if (!heard.includes(true)) resolve(undefined);
    });
  }

  /** Runs code in a world of the document, and tells the preload how it ended. */
  async #run(
    { code, world, userGesture, id, call }: Code & { id: number; call?: number },
    isStopped = false,
  ) {
    const { worlds } = this.#page;
    // A promise settles only after the call.
    const settings = { world, userGesture, awaitPromise: call === undefined };
    const evaluate = (text: string) => worlds.evaluate(this.frame, text, settings);
    let run = await evaluate(isStopped ? rightAfterStop(code) : code);
    // Statements can't wait.
    if (isStopped && run.evaluation.exceptionDetails) run = await evaluate(code);
    copyResult(run.session, run.evaluation).then(
      (value) => this.#tell({ reply: id, value }),
      (error) => this.#tell({ reply: id, error }),
    );
  }
}

/** In a stop no listener of another world hears what the code says, so it runs just after. */
const rightAfterStop = (expression: string) => `new Promise((resolve, reject) => {
  const run = (event) => {
    event.stopImmediatePropagation();
    try {
      resolve(${expression}
      );
    } catch (error) {
      reject(error);
    }
  };
  document.addEventListener('${RUN}', run, { once: true, capture: true });
})`;
