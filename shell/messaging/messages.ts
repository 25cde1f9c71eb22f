import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { Protocol } from 'devtools-protocol';
import type { Session } from '../engine/devtools.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { plainSource } from '../page/plainSource.ts';
import { codec, createCodec } from './codec.ts';
import { IpcReceiver, ipcMain } from './ipc.ts';
import { MessagePortMain } from './ports.ts';

type Paused = Protocol.Debugger.PausedEvent;
type Context = Protocol.Runtime.ExecutionContextDescription;

type RunRequest = { kind: 'run'; id: number; code: string };
type PageMessage =
  | RunRequest
  | { kind: 'port'; port: number; data: unknown }
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'invoke'; channel: string; args: unknown[]; id: number };
type PageRequest =
  RunRequest | { kind: 'sync'; channel: string; args: unknown[] } | { kind: 'path' };

const SECRET = `stop${randomUUID().replaceAll('-', '')}`;
const BINDING = `send${SECRET}`;
const RECEIVER = `receive${SECRET}`;
const WORLD = `preload-${SECRET}`;

/** The code of a module as part of a script that holds all it imports. */
const pageSource = (file: string) =>
  plainSource(new URL(file, import.meta.url))
    .replace(/^import [^;]+;$/gm, '')
    .replace(/^export /gm, '');

/** Messages between one page and the application, and the page's preload script. */
export class PageMessages {
  readonly ipc = new IpcReceiver();
  #contents: object;
  #page: Page;
  /** The preload's world and the page's own in the document that the page shows now. */
  #world: Context | undefined;
  #mainWorld: Context | undefined;
  #session: Session | undefined;
  /** Ports that the document holds, by the number it knows them by. */
  #ports = new Map<number, MessagePortMain>();
  #lastPort = 0;
  /** What must wait while the page stands in a synchronous request. */
  #held: string[] | undefined;

  constructor(contents: object, page: Page, preloads: string[], pageArguments: string[] = []) {
    this.#contents = contents;
    this.#page = page;
    // Only a preload script can hear or say anything.
    if (preloads.length > 0) page.use((session) => this.#prepare(session, preloads, pageArguments));
  }

  send(channel: string, args: unknown[], transfer: MessagePortMain[] = []): void {
    if (!this.#world) return;
    const ports = transfer.map((port) => this.#handOver(port));
    this.#tell(codec.encode({ channel, args, ports }));
  }

  #handOver(port: MessagePortMain): number {
    this.#lastPort += 1;
    const id = this.#lastPort;
    this.#ports.set(id, port);
    // Heard only after the page has been told of the port.
    setImmediate(() => {
      MessagePortMain.listen(port, (data) => this.#tell(codec.encode({ port: id, data })));
    });
    return id;
  }

  #prepare(session: Session, preloads: string[], pageArguments: string[]): void {
    this.#session = session;
    session.on('Runtime.executionContextsCleared', () => {
      this.#world = undefined;
      this.#mainWorld = undefined;
      this.#held = undefined;
      for (const port of this.#ports.values()) port.close();
      this.#ports.clear();
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.frameId !== this.#page.targetId) return;
      if (context.name === WORLD) this.#world = context;
      else if (context.auxData?.isDefault) this.#mainWorld = context;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING || executionContextId !== this.#world?.id) return;
      this.#receive(codec.decode(payload) as PageMessage);
    });
    session.on('Debugger.paused', (event) => void this.#paused(session, event));

    session.post('Debugger.enable', {});
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: WORLD });
    // In this order: the page's own world must listen before the preload calls.
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: pageHalf() });
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: preloadHalf(preloads, [process.execPath, ...pageArguments]),
      worldName: WORLD,
    });
  }

  #receive(message: PageMessage): void {
    if (message.kind === 'run') {
      // The page may go while its code runs.
      this.#run(message).catch(() => {});
      return;
    }
    if (message.kind === 'port') return this.#ports.get(message.port)?.postMessage(message.data);
    const { channel, args } = message;
    const event = this.#event();
    if (message.kind === 'send') {
      this.ipc.emit(channel, event, ...args);
      ipcMain.emit(channel, event, ...args);
      return;
    }
    void this.#invoke(event, channel, args, message.id);
  }

  async #invoke(event: object, channel: string, args: unknown[], id: number): Promise<void> {
    const world = this.#world;
    const handler = this.ipc.handlerOf(channel) ?? ipcMain.handlerOf(channel);
    let reply: string;
    try {
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      reply = codec.encode({ reply: id, value: await handler(event, ...args) });
    } catch (error) {
      const text = `Error invoking remote method '${channel}': ${error}`;
      reply = codec.encode({ reply: id, error: text });
    }
    // The document that asked may be gone, and the next one has the same numbers.
    if (world === this.#world) this.#tell(reply);
  }

  #event() {
    const world = this.#world;
    const isCurrent = () => world === this.#world;
    const { main } = this.#page.frames;
    return {
      sender: this.#contents,
      ports: [],
      /** Null once the document that spoke is gone. */
      get senderFrame(): WebFrameMain | null {
        return isCurrent() ? main : null;
      },
      reply: (channel: string, ...args: unknown[]) => {
        if (isCurrent()) this.send(channel, args);
      },
    };
  }

  #tell(text: string): void {
    if (!this.#world) return;
    if (this.#held) {
      this.#held.push(text);
      return;
    }
    this.#session?.post('Runtime.evaluate', {
      expression: `${RECEIVER}(${JSON.stringify(text)})\n//# sourceURL=shell-internal:message`,
      uniqueContextId: this.#world.uniqueId,
    });
  }

  async #paused(session: Session, { callFrames }: Paused): Promise<void> {
    const [frame] = callFrames;
    // The page's own `debugger` statement, which nobody is here to look at.
    if (frame?.functionName !== SECRET) return session.post('Debugger.resume', {});
    const { callFrameId } = frame;
    const held: string[] = [];
    // Evaluation would run in the middle of the call.
    this.#held = held;
    try {
      const evaluate = (expression: string, returnByValue: boolean) =>
        session.send('Debugger.evaluateOnCallFrame', { callFrameId, expression, returnByValue });
      const { result } = await evaluate('call.request', true);
      const request = codec.decode(result.value) as PageRequest;
      const answer = await this.#answer(request, async () => {
        const file = await evaluate('call.file', false);
        return file.result.objectId;
      });
      // Awaited, since resuming overtakes other commands.
      await evaluate(`call.answer = ${JSON.stringify(codec.encode(answer))}`, true);
    } catch {
      // The page was closed or has moved on, which ended the call.
    }
    session.post('Debugger.resume', {});
    if (this.#held !== held) return;
    this.#held = undefined;
    for (const text of held) this.#tell(text);
  }

  async #answer(request: PageRequest, fileOf: () => Promise<string | undefined>): Promise<unknown> {
    switch (request.kind) {
      case 'sync':
        return this.#answerSync(request.channel, request.args);
      case 'run':
        return this.#run(request);
      case 'path': {
        const objectId = await fileOf();
        const { path } = await this.#page.send('DOM.getFileInfo', { objectId: objectId as string });
        return path;
      }
    }
  }

  #answerSync(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve) => {
      const event = this.#event();
      Object.defineProperty(event, 'returnValue', { set: resolve });
      const heard = [this.ipc, ipcMain].map((ipc) => ipc.emit(channel, event, ...args));
      if (!heard.includes(true)) resolve(undefined);
    });
  }

  /** Runs code in the page's own world, and tells the preload how it ended. */
  async #run({ code, id }: RunRequest): Promise<void> {
    const session = this.#session as Session;
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: code,
      uniqueContextId: this.#mainWorld?.uniqueId,
    });
    const finish = (value: unknown) => this.#tell(codec.encode({ reply: id, value }));
    const fail = (error: string) => this.#tell(codec.encode({ reply: id, error }));
    if (exceptionDetails) return fail(exceptionDetails.exception?.description ?? 'Script failed');
    const { objectId, subtype, value } = result;
    if (!objectId) return finish(value);
    const copied =
      subtype === 'promise'
        ? session.send('Runtime.awaitPromise', { promiseObjectId: objectId, returnByValue: true })
        : session.send('Runtime.callFunctionOn', {
            objectId,
            functionDeclaration: 'function () { return this }',
            returnByValue: true,
          });
    // A promise settles only after the pause.
    void copied.then(
      (copy) => {
        if (copy.exceptionDetails) fail(copy.exceptionDetails.exception?.description ?? 'Rejected');
        else finish(copy.result.value);
      },
      () => {},
    );
  }
}

function pageHalf(): string {
  return `if (self === top) {
${pageSource('worlds.page.ts')}
awaitPreload(${JSON.stringify(SECRET)});
}
//# sourceURL=shell-internal:page`;
}

function preloadHalf(preloads: string[], argv: string[]): string {
  const settings = {
    secret: SECRET,
    binding: BINDING,
    receiver: RECEIVER,
    argv,
    platform: process.platform,
  };
  return `if (self === top) {
const { require, process } = (() => {
${createCodec}
${pageSource('worlds.page.ts')}
${pageSource('preload.page.ts')}
return preparePreload(${JSON.stringify(settings)});
})();
${preloads.map((path) => `(function () {\n${readFileSync(path, 'utf8')}\n})();`).join('\n')}
}
//# sourceURL=shell-internal:preload`;
}
