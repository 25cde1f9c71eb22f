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

/** Chromium closes the pipe, and with it all pages, if a command is longer. */
const MAX_COMMAND_BYTES = 99 * 1024 * 1024;

/** The DevTools pipe to Chromium, which all protocol sessions share. A zero byte ends each message. */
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

  /** Returns the object for a protocol session. It gets events from the first call on. */
  session(id: string | undefined): Session {
    const known = this.#sessions.get(id);
    if (known) return known;
    const session = new Session(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  get size(): number {
    return this.#sessions.size;
  }

  /** Sends a command, and returns its id. */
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
    // An event that was too long to be parsed.
    if (id === undefined && !method) return;
    // Chromium answers commands for a closed session without its id. Only that session knows the command's id.
    const receivers =
      error && !sessionId ? this.#sessions.values() : [this.#sessions.get(sessionId)];
    for (const session of receivers) session?.receive(message);
  }
}

/**
 * Length from which request bodies are removed from a message. Events contain a body twice, at up to six times its
 * size, and a string can't be longer than half a gigabyte. The event still says that the request has a body.
 */
const LARGE_MESSAGE_BYTES = 32 * 1024 * 1024;
const BODY_KEYS = ['"postData":"', '"bytes":"'];
const { MAX_STRING_LENGTH } = constants;
const [QUOTE, BACKSLASH] = Buffer.from('"\\');

function parse(message: Buffer): Message {
  if (message.length < LARGE_MESSAGE_BYTES) return JSON.parse(message.toString());
  const lean = BODY_KEYS.reduce(withoutTexts, message);
  if (lean.length > MAX_STRING_LENGTH) return withoutContent(lean);
  const parsed: Message = JSON.parse(lean.toString());
  const { request } = (parsed.params ?? {}) as { request?: Partial<Protocol.Network.Request> };
  delete request?.postData;
  delete request?.postDataEntries;
  return parsed;
}

/** An error for the sender of a command whose answer is too long for a string. */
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

/** Empties all strings that follow a key. */
function withoutTexts(message: Buffer, key: string): Buffer {
  const kept: Buffer[] = [];
  let at = 0;
  for (let found = message.indexOf(key); found >= 0; found = message.indexOf(key, at)) {
    const begin = found + key.length;
    kept.push(message.subarray(at, begin));
    for (at = begin; message[at] !== QUOTE; at += 1) if (message[at] === BACKSLASH) at += 1;
  }
  return Buffer.concat([...kept, message.subarray(at)]);
}

const ENDED = Symbol('ended');
const CRASHED_OR_REVIVED = Symbol('crashed or revived');
const EVERY = Symbol('every event');

export const CRASHED = 'The page crashed';
/** Chromium's error in the short time between a new document and the browser process's notice of it. */
const TOO_EARLY = 'Not attached to an active page';
const RETRY_MS = 1;
// The real timer, also if a test replaces the timers.
const { setTimeout } = globalThis;
const MAX_ATTEMPTS = 1000;
/** Commands that a crashed page can't answer, also once it has a new renderer process. */
const SCRIPT_COMMANDS = new Set<string>(['Runtime.evaluate', 'Runtime.callFunctionOn']);
const ADD_SCRIPT = 'Page.addScriptToEvaluateOnNewDocument';
/** Commands whose effect lasts for all further documents of a session. */
const SETTING_COMMANDS = /\.(enable|add\w+|set\w+)$/;

/** A protocol session: Chromium's own, or that of a page or a frame. */
export class Session {
  readonly id: string | undefined;
  #connection: Connection;
  #calls = new Map<number, Call>();
  #events = new EventEmitter().setMaxListeners(0);
  #gone: string | undefined;
  #isCrashed = false;
  /** Whether settings that a crash has swallowed are sent again to the page's next renderer process. */
  resendsSettings = false;
  #lostSettings: Call[] = [];
  /** The frame of this session if its document existed before the session, as with `srcdoc`. */
  readyFrame: string | undefined;
  /** Calls the listeners of an event. A page replaces this, to keep the events of all its sessions in order. */
  deliver: (event: () => void) => void = guarded;

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    const reason = this.#gone ?? (this.#isCrashed && SCRIPT_COMMANDS.has(method) && CRASHED);
    if (reason) return Promise.reject(new Error(`${method}: ${reason}`));
    return new Promise((resolve, reject) => {
      this.#write({ method, params: params[0], attempts: 0, resolve, reject });
    });
  }

  #write(call: Call): void {
    call.attempts += 1;
    this.#calls.set(this.#connection.write(call.method, call.params, this.id), call);
  }

  /** Sends a command and ignores its answer, also that the page is gone. */
  post<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  /**
   * Runs a script in each new document before the page's own scripts. Returns the script's id, or nothing if the page
   * is gone.
   */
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

  onEvery(listener: (method: string, params: object) => void): void {
    this.#events.on(EVERY, listener);
  }

  /** Whether settings that a crash has swallowed must still be sent, before the next document. */
  get hasUnsentSettings(): boolean {
    return this.#lostSettings.length > 0;
  }

  /** Resolves when the page's renderer process crashes next or is replaced, or the session ends. */
  untilCrashedOrRevived(): Promise<void> {
    return new Promise((resolve) => {
      for (const event of [CRASHED_OR_REVIVED, ENDED]) this.#events.once(event, resolve);
    });
  }

  /** Learns from an older session of the same page whether the page has crashed, as Chromium tells no new one. */
  learnCrash(from: Session): void {
    this.#isCrashed = from.#isCrashed;
  }

  /** Calls the listener when the session has closed for any reason. */
  onEnd(listener: () => void): void {
    this.#events.once(ENDED, listener);
  }

  /** Number of open sessions of the whole pipe. */
  get sessionCount(): number {
    return this.#connection.size;
  }

  child(id: string): Session {
    return this.#connection.session(id);
  }

  /** Closes the session, and rejects its pending commands. */
  close(reason: string): void {
    this.#connection.drop(this, reason);
  }

  /** Rejects all pending commands, as a dead page never answers them. */
  fail(reason: string, forGood = true): void {
    if (forGood) this.#gone = reason;
    const calls = [...this.#lostSettings.splice(0), ...this.#calls.values()];
    this.#calls.clear();
    for (const call of calls) {
      const isRepeated = !forGood && this.resendsSettings && SETTING_COMMANDS.test(call.method);
      if (isRepeated) this.#lostSettings.push(call);
      // The script's id is needed to remove the script, so its answer may come late.
      if (!isRepeated || call.method !== ADD_SCRIPT)
        call.reject(new Error(`${call.method}: ${reason}`));
    }
    if (forGood) this.#events.emit(ENDED);
  }

  receive({ id, method, params, result, error }: Message): void {
    if (id === undefined) {
      // Not through `deliver`, where an event that waits for an answer could hold these back.
      if (method === 'Inspector.targetReloadedAfterCrash') {
        this.#isCrashed = false;
        for (const call of this.#lostSettings.splice(0)) this.#write(call);
        this.#events.emit(CRASHED_OR_REVIVED);
      }
      if (method === 'Inspector.targetCrashed') {
        this.#isCrashed = true;
        this.fail(CRASHED, false);
        this.#events.emit(CRASHED_OR_REVIVED);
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
