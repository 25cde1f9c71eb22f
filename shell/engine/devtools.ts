import { constants } from 'node:buffer';
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { guarded } from '../state.ts';

export type Commands = ProtocolMapping.Commands;
export type Events = ProtocolMapping.Events;

interface Call {
  method: string;
  params: unknown;
  attempts: number;
  resolve(result: never): void;
  reject(error: Error): void;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** Over a longer command the browser closes the pipe, and all its pages with it. */
const MAX_COMMAND_BYTES = 99 * 1024 * 1024;

/** The DevTools pipe of one browser: messages end in a zero byte, sessions share the pipe. */
export class Connection {
  readonly browser: Session;
  #sessions = new Map<string | undefined, Session>();
  #lastId = 0;
  #input: Writable;
  #partial: Buffer[] = [];

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    this.browser = this.session(undefined);
    output.on('data', (chunk: Buffer) => this.#read(chunk));
    output.on('close', () => this.close('The browser is gone'));
    input.on('error', () => {});
  }

  /** The session of that id. Its events are heard from the moment this returns. */
  session(id: string | undefined): Session {
    const session = new Session(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  /** How many sessions are open. */
  get size(): number {
    return this.#sessions.size;
  }

  /** The number of the call. */
  write(method: string, params: unknown, sessionId: string | undefined): number {
    const id = ++this.#lastId;
    const text = JSON.stringify({ id, method, params, sessionId });
    if (text.length > MAX_COMMAND_BYTES / 3 && Buffer.byteLength(text) > MAX_COMMAND_BYTES) {
      const error = { message: 'The command is too long' };
      setImmediate(() => this.#dispatch({ id, sessionId, error }));
    } else this.#input.write(`${text}\0`);
    return id;
  }

  drop(session: Session, reason: string): void {
    this.#sessions.delete(session.id);
    session.fail(reason);
  }

  close(reason: string): void {
    for (const session of this.#sessions.values()) session.fail(reason);
    this.#sessions.clear();
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#partial.push(chunk.subarray(start, end));
      start = end + 1;
      const message = Buffer.concat(this.#partial);
      this.#partial = [];
      this.#dispatch(parse(message));
    }
    if (start < chunk.length) this.#partial.push(chunk.subarray(start));
  }

  #dispatch(message: Message): void {
    const { id, method, sessionId, error } = message;
    // An event that was too long to be read.
    if (id === undefined && !method) return;
    // For a session that is gone the browser answers itself, without naming it: its owner knows the call.
    const receivers =
      error && !sessionId ? this.#sessions.values() : [this.#sessions.get(sessionId)];
    for (const session of receivers) session?.receive(message);
  }
}

/**
 * Texts have an end at half a gigabyte. The body of a request stands in its events twice, at up to six
 * times its size, so a large one is left out: the event then only says that there is one, as with files.
 */
const LARGE = 32 * 1024 * 1024;
const BODIES = ['"postData":"', '"bytes":"'];
const { MAX_STRING_LENGTH } = constants;
const [QUOTE, STROKE] = Buffer.from('"\\');

function parse(message: Buffer): Message {
  if (message.length < LARGE) return JSON.parse(message.toString());
  const lean = BODIES.reduce(withoutTexts, message);
  if (lean.length > MAX_STRING_LENGTH) return withoutContent(lean);
  const parsed: Message = JSON.parse(lean.toString());
  const { request } = (parsed.params ?? {}) as { request?: Partial<Protocol.Network.Request> };
  delete request?.postData;
  delete request?.postDataEntries;
  return parsed;
}

/** Leaves of an answer that is too long for any text what its caller must hear. */
function withoutContent(message: Buffer): Message {
  const [, id] = /^\{"id":(\d+)/.exec(message.toString('latin1', 0, 50)) ?? [];
  const [, sessionId] =
    /"sessionId":"(\w+)"\}$/.exec(message.toString('latin1', message.length - 100)) ?? [];
  return {
    id: id ? Number(id) : undefined,
    sessionId,
    error: { message: 'The answer is too long' },
  };
}

/** Empties all texts that stand behind a key. */
function withoutTexts(message: Buffer, key: string): Buffer {
  const kept: Buffer[] = [];
  let at = 0;
  for (let found = message.indexOf(key); found >= 0; found = message.indexOf(key, at)) {
    const begin = found + key.length;
    kept.push(message.subarray(at, begin));
    for (at = begin; message[at] !== QUOTE; at += 1) if (message[at] === STROKE) at += 1;
  }
  return Buffer.concat([...kept, message.subarray(at)]);
}

const ENDED = Symbol('ended');
const EVERY = Symbol('every event');

export const CRASHED = 'The page crashed';
/** Said for a moment after a document has come, until the browser has heard of it too. */
const TOO_EARLY = 'Not attached to an active page';
const RETRY_MS = 1;
const MAX_ATTEMPTS = 1000;
/** What a crashed page would answer neither now nor when it is back. */
const IN_PAGE = new Set<string>(['Runtime.evaluate', 'Runtime.callFunctionOn']);
const ADD_SCRIPT = 'Page.addScriptToEvaluateOnNewDocument';
/** What counts for all further documents of a session. */
const LASTING = /\.(enable|add\w+|set\w+)$/;

/** One protocol session: the browser's, a page's, or a frame's. */
export class Session {
  readonly id: string | undefined;
  #connection: Connection;
  #calls = new Map<number, Call>();
  #events = new EventEmitter().setMaxListeners(0);
  #gone: string | undefined;
  #isCrashed = false;
  /** Whether lasting words that a crash has swallowed are said again to the page's next process. */
  repeatsItself = false;
  #swallowed: Call[] = [];
  /** The frame whose document was there first: one that is made of its own markup. */
  readyFrame: string | undefined;
  /** Hands on each event: a page keeps those of all its sessions in one order. */
  deliver: (event: () => void) => void = guarded;

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    const reason = this.#gone ?? (this.#isCrashed && IN_PAGE.has(method) && CRASHED);
    if (reason) return Promise.reject(new Error(`${method}: ${reason}`));
    return new Promise((resolve, reject) => {
      this.#write({ method, params: params[0], attempts: 0, resolve, reject });
    });
  }

  #write(call: Call): void {
    call.attempts += 1;
    this.#calls.set(this.#connection.write(call.method, call.params, this.id), call);
  }

  /** Sends without anybody waiting: the page may be gone, and then it doesn't matter. */
  post<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  /** Runs a script in each new document before the page's own. Gives its id, unless the page is gone. */
  addScript(source: string, worldName?: string): Promise<string | undefined> {
    const script = { source, worldName, runImmediately: this.readyFrame !== undefined };
    return this.send(ADD_SCRIPT, script).then(
      ({ identifier }) => identifier,
      () => undefined,
    );
  }

  on<E extends keyof Events>(event: E, listener: (...params: Events[E]) => void): () => void {
    this.#events.on(event, listener as (params: unknown) => void);
    return () => this.#events.off(event, listener as (params: unknown) => void);
  }

  /** Hears of every event, whatever its name. */
  onEvery(listener: (method: string, params: object) => void): void {
    this.#events.on(EVERY, listener);
  }

  /** Whether a crash has swallowed lasting words, which the next document should come after. */
  get owesWords(): boolean {
    return this.#swallowed.length > 0;
  }

  /** Runs once the session answers no more, for whatever reason. */
  onEnd(listener: () => void): void {
    this.#events.once(ENDED, listener);
  }

  /** How many sessions share the pipe. */
  get siblings(): number {
    return this.#connection.size;
  }

  /** A session that hangs below this one. */
  child(id: string): Session {
    return this.#connection.session(id);
  }

  /** Drops the session and fails all that still waits on it. */
  close(reason: string): void {
    this.#connection.drop(this, reason);
  }

  /** A dead page never answers: whoever waits must hear of its end from here. */
  fail(reason: string, forGood = true): void {
    if (forGood) this.#gone = reason;
    const calls = [...this.#swallowed.splice(0), ...this.#calls.values()];
    this.#calls.clear();
    for (const call of calls) {
      const isRepeated = !forGood && this.repeatsItself && LASTING.test(call.method);
      if (isRepeated) this.#swallowed.push(call);
      // Whoever wants to take a script back needs the answer, as late as it comes.
      if (!isRepeated || call.method !== ADD_SCRIPT)
        call.reject(new Error(`${call.method}: ${reason}`));
    }
    if (forGood) this.#events.emit(ENDED);
  }

  receive({ id, method, params, result, error }: Message): void {
    if (id === undefined) {
      if (method === 'Inspector.targetReloadedAfterCrash') {
        this.#isCrashed = false;
        for (const call of this.#swallowed.splice(0)) this.#write(call);
      }
      if (method === 'Inspector.targetCrashed') {
        this.#isCrashed = true;
        // At once, since an event that waits for an answer would hold this one back.
        this.fail(CRASHED, false);
      }
      this.deliver(() => {
        this.#events.emit(method as string, params);
        this.#events.emit(EVERY, method, params);
      });
      return;
    }
    const call = this.#calls.get(id);
    if (call && error?.message === TOO_EARLY && call.attempts < MAX_ATTEMPTS) {
      setTimeout(() => this.#calls.delete(id) && this.#write(call), RETRY_MS);
      return;
    }
    this.#calls.delete(id);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result as never);
  }
}
