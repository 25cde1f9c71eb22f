import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { isRecord } from '../util/isRecord.ts';
import { parseJson } from '../util/parseJson.ts';

export interface CdpEvent {
  method: string;
  params: Record<string, unknown>;
  /** The session of the target that sent the event; undefined for the browser's own events. */
  sessionId?: string;
}

export class CdpError extends Error {
  override name = 'CdpError';
  readonly method: string;
  /** The protocol's error code; undefined when the pipe was disconnected. */
  readonly code?: number;

  constructor(method: string, message: string, code?: number) {
    super(`${method}: ${message}`);
    this.method = method;
    this.code = code;
  }
}

interface PendingCall {
  method: string;
  resolve(result: Record<string, unknown>): void;
  reject(error: CdpError): void;
}

/** A DevTools protocol connection over two pipes. Each message is a JSON text that ends with a NUL. */
export class CdpPipeConnection extends EventEmitter<{ event: [CdpEvent]; disconnect: [] }> {
  readonly #toBrowser: Writable;
  readonly #calls = new Map<number, PendingCall>();
  #lastId = 0;
  /** The received part of a message that isn't complete yet. */
  #partial: Buffer[] = [];
  #isClosed = false;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    super();
    this.#toBrowser = toBrowser;
    fromBrowser.on('data', (bytes: Buffer) => this.#receive(bytes));
    const disconnect = () => this.#disconnect();
    for (const event of ['end', 'close', 'error']) fromBrowser.on(event, disconnect);
    for (const event of ['close', 'error']) toBrowser.on(event, disconnect);
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  send(method: string, params = {}, sessionId?: string): Promise<Record<string, unknown>> {
    if (this.#isClosed) return Promise.reject(new CdpError(method, 'pipe disconnected'));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#calls.set(id, { method, resolve, reject });
      this.#toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  #receive(bytes: Buffer): void {
    let from = 0;
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, from)) {
      const text = Buffer.concat([...this.#partial, bytes.subarray(from, end)]).toString();
      this.#partial = [];
      from = end + 1;
      this.#take(text);
    }
    if (from < bytes.length) this.#partial.push(bytes.subarray(from));
  }

  #take(text: string): void {
    const frame = parseObject(text);
    if (!frame) return console.warn('[browserEngine] dropped malformed CDP frame');
    const { id, method, params = {}, sessionId, result = {}, error } = frame;
    if (id === undefined) {
      const target = sessionId === undefined ? {} : { sessionId };
      if (method) this.emit('event', { method, params, ...target } as CdpEvent);
      return;
    }
    const call = this.#calls.get(id as number);
    this.#calls.delete(id as number);
    if (!isRecord(error)) return call?.resolve(result as Record<string, unknown>);
    call?.reject(new CdpError(call.method, String(error.message), Number(error.code)));
  }

  #disconnect(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    for (const { method, reject } of this.#calls.values()) {
      reject(new CdpError(method, 'pipe disconnected'));
    }
    this.#calls.clear();
    this.emit('disconnect');
  }
}

function parseObject(text: string): Record<string, unknown> | undefined {
  const value = parseJson(text);
  return isRecord(value) ? value : undefined;
}
