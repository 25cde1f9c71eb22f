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

interface ToolCall {
  /** Chosen by the Hub page that makes the call. */
  callId: string;
  name: string;
  input: Record<string, unknown>;
  timeoutMs: number;
}

interface PendingToolCall {
  callId: string;
  /** The id of the Hub page that made the call. Only this page may cancel it. */
  owner: number;
  answer(result: ToolCallResult): void;
  timer: NodeJS.Timeout;
  /** Unknown until Chromium has replied to the command. */
  invocationId?: string;
  isSettled?: boolean;
  isCancelled?: boolean;
}

/** The calls of one guest's tools that are under way. Each is answered exactly once. */
export class ToolCalls {
  readonly #connection: Debugger;
  readonly #pending = new Map<string, PendingToolCall>();
  /** Number of calls whose invocation id isn't known yet. */
  #awaitedReplies = 0;
  /** Results that came before their invocation ids were known, by these ids. */
  readonly #earlyResults = new Map<string, ToolCallResult>();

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
    else if (this.#awaitedReplies > 0) this.#earlyResults.set(invocationId, toCallResult(response));
  }

  /** Returns whether the Hub page had such a call. */
  cancel(callId: unknown, owner: number): boolean {
    const call = this.#pending.get(callId as string);
    if (call?.owner !== owner) return false;
    this.#cancel(call, failure('CANCELLED', 'Tool call cancelled'));
    return true;
  }
  cancelAll(reason: WebMcpFailure): void {
    for (const call of this.#pending.values()) this.#cancel(call, reason);
  }

  /** Fails all calls without telling the page: the document that ran the tools is gone. */
  failAll(reason: WebMcpFailure): void {
    this.#earlyResults.clear();
    for (const call of this.#pending.values()) this.#settle(call, reason);
  }

  /** Must stay synchronous, so that no protocol event is handled before the invocation id is known. */
  #onInvoked(call: PendingToolCall, invocationId: string | undefined): void {
    if (!invocationId) {
      this.#settle(call, failure('TOOL_EXECUTION_ERROR', 'Invocation failed'));
    } else {
      call.invocationId = invocationId;
      const result = this.#earlyResults.get(invocationId);
      this.#earlyResults.delete(invocationId);
      if (call.isCancelled) this.#cancelInvocation(invocationId);
      else if (result) this.#settle(call, result);
    }
    if (--this.#awaitedReplies === 0) this.#earlyResults.clear();
  }

  #cancel(call: PendingToolCall, reason: WebMcpFailure): void {
    if (call.isSettled) return;
    call.isCancelled = true;
    // Without an invocation id yet, `#onInvoked` cancels it.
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

/** Undefined for an invalid request. */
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
