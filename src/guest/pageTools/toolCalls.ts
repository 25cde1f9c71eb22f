import type { Protocol } from 'devtools-protocol';
import type { Debugger } from 'electron';
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';
import { utf8Length } from '../../util/utf8.ts';
import { failure, type WebMcpFailure } from './failures.ts';
import { isShallowRecord } from './toolList.ts';

const MAX_PAYLOAD_BYTES = 64 * 1024;
const MAX_ERROR_CHARS = 2_048;
const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_TIMEOUT_MS = 120_000;

export type ToolCallResult = { ok: true; resultJson: string } | WebMcpFailure;

export interface ToolCall {
  /** Chosen by the caller. */
  callId: string;
  name: string;
  input: Record<string, unknown>;
  timeoutMs: number;
}

/** A call that nobody has answered yet. */
interface PendingToolCall {
  callId: string;
  /** The page that made the call, and that alone may cancel it. */
  owner: number;
  answer(result: ToolCallResult): void;
  timer: NodeJS.Timeout;
  /** Unknown until the engine has replied. */
  invocationId?: string;
  isSettled?: boolean;
  isCancelled?: boolean;
}

/** The calls of one guest's tools. Each is answered exactly once. */
export class ToolCalls {
  readonly #connection: Debugger;
  readonly #pending = new Map<string, PendingToolCall>();
  /** Calls whose invocation the engine hasn't named yet. */
  #awaitedReplies = 0;
  /** What tools have answered before that, by their invocations. */
  readonly #early = new Map<string, ToolCallResult>();

  constructor(connection: Debugger) {
    this.#connection = connection;
  }

  has(callId: string): boolean {
    return this.#pending.has(callId);
  }

  run(frameId: string, { callId, name, input, timeoutMs }: ToolCall, owner: number) {
    return new Promise<ToolCallResult>((answer) => {
      const expire = () => this.#cancel(call, failure('TIMEOUT', 'Tool timed out'));
      const timer = setTimeout(expire, timeoutMs).unref();
      const call: PendingToolCall = { callId, owner, answer, timer };
      this.#pending.set(callId, call);
      this.#awaitedReplies++;
      this.#connection.sendCommand('WebMCP.invokeTool', { frameId, toolName: name, input }).then(
        ({ invocationId }: Protocol.WebMCP.InvokeToolResponse) =>
          this.#onInvoked(call, invocationId),
        () => this.#onInvoked(call, undefined),
      );
    });
  }

  onResponded(response: Protocol.WebMCP.ToolRespondedEvent): void {
    const { invocationId } = response;
    const call = this.#pending.values().find((each) => each.invocationId === invocationId);
    if (call) this.#settle(call, toCallResult(response));
    else if (this.#awaitedReplies > 0) this.#early.set(invocationId, toCallResult(response));
  }

  /** Whether the page had such a call. */
  cancel(callId: unknown, owner: number): boolean {
    const call = this.#pending.get(callId as string);
    if (call?.owner !== owner) return false;
    this.#cancel(call, failure('CANCELLED', 'Tool call cancelled'));
    return true;
  }
  cancelAll(reason: WebMcpFailure): void {
    for (const call of this.#pending.values()) this.#cancel(call, reason);
  }

  /** For when the document that ran them is gone: there is nobody to tell. */
  drop(reason: WebMcpFailure): void {
    this.#early.clear();
    for (const call of this.#pending.values()) this.#settle(call, reason);
  }

  /** Runs to its end at once, so that no event comes between the name and what is made of it. */
  #onInvoked(call: PendingToolCall, invocationId: string | undefined): void {
    if (!invocationId) {
      this.#settle(call, failure('TOOL_EXECUTION_ERROR', 'Invocation failed'));
    } else {
      call.invocationId = invocationId;
      const result = this.#early.get(invocationId);
      this.#early.delete(invocationId);
      if (call.isCancelled) this.#cancelInvocation(invocationId);
      else if (result) this.#settle(call, result);
    }
    if (--this.#awaitedReplies === 0) this.#early.clear();
  }

  #cancel(call: PendingToolCall, reason: WebMcpFailure): void {
    if (call.isSettled) return;
    call.isCancelled = true;
    // Else as soon as it is named.
    if (call.invocationId) this.#cancelInvocation(call.invocationId);
    this.#settle(call, reason);
  }

  #cancelInvocation(invocationId: string): void {
    this.#connection.sendCommand('WebMCP.cancelInvocation', { invocationId }).catch(() => {});
  }

  #settle(call: PendingToolCall, result: ToolCallResult): void {
    if (call.isSettled) return;
    call.isSettled = true;
    clearTimeout(call.timer);
    this.#pending.delete(call.callId);
    call.answer(result);
  }
}

/** Nothing when the Hub page's request makes no sense. */
export function parseToolCall(request: unknown): ToolCall | undefined {
  if (!isRecord(request)) return undefined;
  const { callId, name, argsJson, timeoutMs } = request;
  const input = parseArgs(argsJson);
  if (!input || typeof callId !== 'string' || !callId || typeof name !== 'string') return undefined;
  return { callId, name, input, timeoutMs: clampTimeout(timeoutMs) };
}

function parseArgs(json: unknown): Record<string, unknown> | undefined {
  if (typeof json !== 'string' || utf8Length(json) > MAX_PAYLOAD_BYTES) return undefined;
  const args = parseJson(json);
  return isShallowRecord(args) ? args : undefined;
}

const clampTimeout = (value: unknown): number =>
  Number.isFinite(value)
    ? Math.min(Math.max(Math.trunc(value as number), 1), MAX_TIMEOUT_MS)
    : DEFAULT_TIMEOUT_MS;

function toCallResult(response: Protocol.WebMCP.ToolRespondedEvent): ToolCallResult {
  const { status, errorText, output } = response;
  if (status === 'Canceled') return failure('CANCELLED', 'Tool invocation was cancelled');
  if (status !== 'Completed') {
    const reason = errorText?.slice(0, MAX_ERROR_CHARS) || 'Tool execution failed';
    return failure('TOOL_EXECUTION_ERROR', reason);
  }
  const resultJson = JSON.stringify(output ?? null);
  if (utf8Length(resultJson) <= MAX_PAYLOAD_BYTES) return { ok: true, resultJson };
  return failure('INVALID_RESULT', 'Tool result exceeds 64 KiB');
}
