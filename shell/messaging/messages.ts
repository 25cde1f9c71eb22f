import type { Protocol } from 'devtools-protocol';
import type { Session } from '../engine/devtools.ts';
import { codec } from '../page/codec.ts';
import { EventOrder } from '../page/eventOrder.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { PRELOAD_WORLD } from '../page/pageScripts.ts';
import type { World } from '../page/worlds.ts';
import { DocumentMessages, type PageMessage, type Question } from './document.ts';
import { IpcReceiver } from './ipc.ts';
import type { MessagePortMain } from './ports.ts';
import type { PreloadScripts } from './preloadScripts.ts';
import {
  answerPlace,
  BINDING,
  type PreloadOptions,
  pageWorldScript,
  preloadWorldScript,
  STOP,
  waitingScript,
} from './preloadSource.ts';

type Paused = Protocol.Debugger.PausedEvent;

type Preferences = Pick<
  Electron.WebPreferences,
  'preload' | 'additionalArguments' | 'nodeIntegrationInSubFrames'
>;

/** A question that blocks a renderer process of the page. */
interface Call {
  document: DocumentMessages;
  id: number;
  /** Whether the page no longer waits in a loop, but is paused at a `debugger` statement. */
  isPaused: boolean;
  answer(findPath?: () => Promise<string>): Promise<string>;
  finish(): void;
}

/** State that the documents of one renderer process share, as only one of their scripts runs at a time. */
interface Process {
  gate: EventOrder;
  calls: Call[];
}

/** The preload scripts of a page, and the messages between its documents and the application. */
export class PageMessages {
  readonly ipc = new IpcReceiver();
  #contents: object;
  #page: Page;
  #preloads: PreloadOptions;
  /** Returns the current paths of the page's preload scripts. */
  #scripts: () => string[];
  #documents = new Map<World, DocumentMessages>();
  #processes = new WeakMap<Session, Process>();
  /** Id of the script that each session runs in new documents. */
  #registered = new Map<Session, Promise<string | undefined>>();

  constructor(
    contents: object,
    page: Page,
    sessionScripts: PreloadScripts,
    { preload, additionalArguments = [], nodeIntegrationInSubFrames = false }: Preferences,
  ) {
    this.#contents = contents;
    this.#page = page;
    this.#scripts = () => [...sessionScripts.framePaths, ...(preload ? [preload] : [])];
    this.#preloads = {
      scripts: this.#scripts(),
      argv: additionalArguments,
      inSubFrames: nodeIntegrationInSubFrames,
    };
    // Without preload scripts there are no messages.
    if (this.#preloads.scripts.length > 0) this.#begin();
    const refresh = () => void this.runScripts(true);
    sessionScripts.on('changed', refresh);
    page.once('closed', () => sessionScripts.off('changed', refresh));
  }

  /** Sends a message to a frame. It is dropped if the frame has no preload script. */
  send(frame: WebFrameMain, channel: string, args: unknown[], ports: MessagePortMain[] = []): void {
    const world = this.#page.worlds.find(frame, PRELOAD_WORLD);
    const document = world && this.#documents.get(world);
    if (document) document.send(channel, args, ports);
    // Closes the other ends, too.
    else for (const port of ports) port.close();
  }

  /** Sets whether preload scripts run in documents. Once this has resolved, it applies to the next document. */
  async runScripts(run: boolean): Promise<void> {
    const scripts = run ? this.#scripts() : [];
    const begins = this.#preloads.scripts.length === 0 && this.#registered.size === 0;
    this.#preloads = { ...this.#preloads, scripts };
    if (begins) {
      if (scripts.length > 0) this.#begin();
      return;
    }
    const registered = [...this.#registered.keys()].map((session) => this.#register(session));
    await this.#page.holdLoadsUntil(Promise.all(registered));
  }

  #begin(): void {
    const { worlds, sessions, questions } = this.#page;
    worlds.on('created', (world) => this.#addDocument(world));
    worlds.on('gone', (world) => {
      const document = this.#documents.get(world);
      this.#documents.delete(world);
      document?.dispose();
      const { calls } = this.#processOf(world.session);
      for (const call of calls.filter((candidate) => candidate.document === document))
        call.finish();
    });
    questions.answer('call', ({ call }: { call: number }, frame) => this.#repeat(frame, call));
    sessions.prepare((session, isPage) => this.#prepare(session, isPage));
  }

  #addDocument(world: World): void {
    const frame = this.#page.frames.get(world.frameId);
    if (world.name !== PRELOAD_WORLD || !frame) return;
    const receivers = { contents: this.#contents, own: [this.ipc] };
    const { gate } = this.#processOf(world.session);
    this.#documents.set(world, new DocumentMessages(this.#page, frame, world, receivers, gate));
  }

  #processOf(session: Session): Process {
    const known = this.#processes.get(session);
    if (known) return known;
    const created = { gate: new EventOrder(), calls: [] };
    this.#processes.set(session, created);
    return created;
  }

  #prepare(session: Session, isPage: boolean): void {
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return;
      const world = this.#page.worlds.at(session, executionContextId);
      const document = world && this.#documents.get(world);
      if (document) this.#receive(session, document, codec.decode(payload) as PageMessage);
    });
    session.on('Debugger.paused', (event) => void this.#paused(session, event));
    // By default, Chromium keeps the text of all scripts that have run, and so of all messages to the page.
    const allowPauses = () => session.post('Debugger.enable', { maxScriptsCacheSize: 0 });
    if (isPage && this.#page.holdsOpener) this.#page.once('resuming', allowPauses);
    else allowPauses();
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: PRELOAD_WORLD });
    for (const world of [undefined, PRELOAD_WORLD]) {
      void session.addScript(waitingScript(this.#preloads), world);
    }
    // In this order, as the page's own world must listen before the preload script runs.
    void session.addScript(pageWorldScript(this.#preloads));
    void this.#register(session);
    session.onEnd(() => this.#registered.delete(session));
  }

  #register(session: Session): Promise<unknown> {
    const source = this.#preloads.scripts.length > 0 ? preloadWorldScript(this.#preloads) : '';
    const before = this.#registered.get(session);
    const added = session.addScript(source, PRELOAD_WORLD);
    this.#registered.set(session, added);
    return Promise.all([before, added]).then(([identifier]) => {
      if (!identifier) return;
      const old = { identifier };
      return session.send('Page.removeScriptToEvaluateOnNewDocument', old).catch(() => {});
    });
  }

  #receive(session: Session, document: DocumentMessages, message: PageMessage): void {
    const { calls } = this.#processOf(session);
    if (message.kind === 'over') {
      const call = calls.find((one) => one.document === document && one.id === message.call);
      call?.finish();
      // The page no longer waits for the answer, but the application still gets the question.
      call?.answer().catch(() => {});
      return;
    }
    if ('call' in message) this.#answerQuestion(session, document, message);
    else document.receive(message);
  }

  /** Answers a question. Other messages to the renderer process wait meanwhile. */
  #answerQuestion(session: Session, document: DocumentMessages, question: Question): void {
    const { calls, gate } = this.#processOf(session);
    const over = Promise.withResolvers<void>();
    let answer: Promise<string> | undefined;
    const call: Call = {
      document,
      id: question.call,
      isPaused: false,
      // Called again if the page repeats the question.
      answer: (findPath) => (answer ??= document.answer(question, findPath)),
      finish: () => {
        const index = calls.indexOf(call);
        if (index >= 0) calls.splice(index, 1);
        over.resolve();
      },
    };
    calls.push(call);
    void gate.hold(over.promise);
    if (question.kind !== 'path') void this.#answerInPassing(session, call, over.promise);
  }

  /** Answers a page that waits in a loop. If the loop has ended before, `#paused` answers. */
  async #answerInPassing(session: Session, call: Call, isOver: Promise<void>): Promise<void> {
    const { url, lineNumber } = answerPlace();
    try {
      const answer = await call.answer();
      if (call.isPaused) return;
      const condition = `if (slot.question === ${call.id}) slot.answer = { value: ${answer} }; false`;
      // Each place needs a different pattern, as the last answer's breakpoint may still exist.
      const place = { urlRegex: `${url}|${call.id}`, lineNumber, condition };
      const { breakpointId } = await session.send('Debugger.setBreakpointByUrl', place);
      await isOver;
      session.post('Debugger.removeBreakpoint', { breakpointId });
    } catch {
      // The page is gone, or can't be reached yet and asks in another way.
    }
  }

  async #paused(session: Session, { callFrames }: Paused): Promise<void> {
    const { calls } = this.#processOf(session);
    const [top] = callFrames;
    const isOwn = top?.functionName === STOP;
    // Otherwise this is a `debugger` statement of the page, or a breakpoint of the application.
    if (!isOwn && this.#page.sessions.debugged.has('Debugger')) return;
    // Frames of one process can pause within each other. The last one is on top of the stack.
    const call = isOwn ? calls.at(-1) : undefined;
    if (call) call.isPaused = true;
    if (top && call && !this.#cannotAnswer(session)) {
      const inCall = (expression: string) =>
        session.send('Debugger.evaluateOnCallFrame', { callFrameId: top.callFrameId, expression });
      try {
        const answer = await call.answer(async () => {
          const { objectId = '' } = (await inCall('call.file')).result;
          return (await session.send('DOM.getFileInfo', { objectId })).path;
        });
        // Awaited, since `Debugger.resume` may overtake other commands.
        if (!this.#cannotAnswer(session)) {
          await inCall(`call.answer = ${answer}`);
          call.finish();
        }
      } catch {
        // The page has closed or navigated, which has ended the question.
      }
    }
    session.post('Debugger.resume', {});
  }

  /**
   * Whether the page's session can't answer, as the main frame is navigating. The page then repeats its question by a
   * dialog.
   */
  #cannotAnswer(session: Session): boolean {
    return session === this.#page.sessions.page && this.#page.navigations.isNavigatingMainFrame;
  }

  #repeat(frame: WebFrameMain, id: number): Promise<unknown> | undefined {
    const world = this.#page.worlds.find(frame, PRELOAD_WORLD);
    const document = world && this.#documents.get(world);
    const calls = world ? this.#processOf(world.session).calls : [];
    const call = calls.find((one) => one.document === document && one.id === id);
    // The page may be gone meanwhile.
    return call?.answer().then(JSON.parse, () => '');
  }
}
