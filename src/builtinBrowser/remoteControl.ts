/** Passes the agent's cursor from a Hub page to remote viewers, and their command to stop the agent back. */
import { randomUUID } from 'node:crypto';
import { type EventEmitter, once } from 'node:events';
import { setTimeout } from 'node:timers/promises';
import type { WebContents } from 'electron';
import { isRecord } from '../util/isRecord.ts';
import type { WcvBrowserRegistry } from './browserRegistry.ts';
import { isTabKey } from './ipc/tabCalls.ts';

const WCV_REMOTE_CONTROL_COMMAND_CHANNEL = 'wcv:remote-control-command';
const WCV_REMOTE_CONTROL_COMMAND_TIMEOUT_MS = 5000;

const CURSOR_PHASES = [
  ...['idle', 'browsing', 'clicking', 'scrolling'],
  ...['typing', 'thinking', 'loading', 'done'],
] as const;
const MAX_CURSOR_TEXT_LENGTH = 512;

export interface WcvAgentCursorState {
  active: boolean;
  x: number;
  y: number;
  phase: (typeof CURSOR_PHASES)[number];
  clickSeq: number;
  intent?: string;
  label?: string;
}

/** Sets the agent's cursor of a tab. Throws if what the Hub page has sent is no cursor state. */
export function pushCursorState(
  registry: WcvBrowserRegistry,
  tabKey: unknown,
  pushed: unknown,
): void {
  const state = readCursorState(pushed);
  if (!isTabKey(tabKey) || !state) throw new Error('Invalid WCV cursor state');
  registry.setAgentCursor(tabKey, state);
}

/** A checked copy. Its fields always have the same order, since cursor states are compared as JSON. */
function readCursorState(value: unknown): WcvAgentCursorState | undefined {
  if (!isRecord(value)) return undefined;
  const { active, x, y, phase, clickSeq, intent, label } = value as unknown as WcvAgentCursorState;
  const isLabel = (text: unknown) =>
    text === undefined || (typeof text === 'string' && text.length <= MAX_CURSOR_TEXT_LENGTH);
  const isValid =
    typeof active === 'boolean' &&
    Number.isFinite(x) &&
    Number.isFinite(y) &&
    CURSOR_PHASES.includes(phase) &&
    Number.isInteger(clickSeq) &&
    clickSeq >= 0 &&
    isLabel(intent) &&
    isLabel(label);
  if (!isValid) return undefined;
  return {
    active,
    x,
    y,
    phase,
    clickSeq,
    ...(intent !== undefined && { intent }),
    ...(label !== undefined && { label }),
  };
}

type RemoteControlResult =
  | { ok: true }
  | { ok: false; errorCode: 'FAILED_PRECONDITION' | 'DEADLINE_EXCEEDED'; error: string };

const failed = (error: string): RemoteControlResult => ({
  ok: false,
  errorCode: 'FAILED_PRECONDITION',
  error,
});

/** Commands that a Hub page hasn't acknowledged yet, by request id. */
const pending = new Map<string, { page: WebContents; settle(result: RemoteControlResult): void }>();

/** Sends a command to the Hub page that runs the tab's agent. Settles within the deadline; never rejects. */
export async function dispatchWcvRemoteControlCommand(
  tabKey: string,
  command: 'STOP',
  registry: WcvBrowserRegistry,
  deadlineMs = WCV_REMOTE_CONTROL_COMMAND_TIMEOUT_MS,
): Promise<RemoteControlResult> {
  const { hubSender: page, parentWindow: window } = registry.getEntry(tabKey) ?? {};
  if (!page || page.isDestroyed() || page.isCrashed() || !window || window.isDestroyed()) {
    return failed('Cannot dispatch command');
  }
  const requestId = randomUUID();
  const { promise: acknowledged, resolve: settle } = Promise.withResolvers<RemoteControlResult>();
  const settled = new AbortController();
  const { signal } = settled;
  const end = (of: unknown, event: string, error: string) =>
    once(of as EventEmitter, event, { signal }).then(() => failed(error));
  const late = { ok: false, errorCode: 'DEADLINE_EXCEEDED', error: 'Timed out' } as const;
  pending.set(requestId, { page, settle });
  try {
    page.send(WCV_REMOTE_CONTROL_COMMAND_CHANNEL, { requestId, command, tabKey });
    return await Promise.race([
      acknowledged,
      setTimeout(deadlineMs, late, { signal }),
      end(page, 'render-process-gone', 'Renderer closed'),
      end(page, 'destroyed', 'Renderer closed'),
      end(window, 'closed', 'Window closed'),
    ]);
  } finally {
    settled.abort();
    pending.delete(requestId);
  }
}

/** Settles the command that the Hub page acknowledges. False if there is none. */
export function acknowledgeRemoteControlCommand(
  page: WebContents,
  acknowledgement: unknown,
): boolean {
  const { requestId, ok, error } = isRecord(acknowledgement) ? acknowledgement : {};
  const isText = (text: unknown, least: number, most: number): text is string =>
    typeof text === 'string' && text.length >= least && text.length <= most;
  const isValid =
    isText(requestId, 1, 128) &&
    typeof ok === 'boolean' &&
    (error === undefined || isText(error, 0, 1024));
  if (!isValid) throw new Error('Invalid WCV remote-control command ack');
  const command = pending.get(requestId);
  if (command?.page !== page) return false;
  pending.delete(requestId);
  command.settle(ok ? { ok } : failed((error as string) || 'Remote-control command failed'));
  return true;
}
