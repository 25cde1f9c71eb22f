/** The agent's cursor on a tab, and commands to the page that runs the agent. */
import type { WebContents } from 'electron';
import type { WcvBrowserRegistry } from './browserRegistry.ts';

export const WCV_REMOTE_CONTROL_COMMAND_TIMEOUT_MS = 5000;
export const WCV_PUSH_CURSOR_STATE_CHANNEL = 'wcv:push-cursor-state';
export const WCV_REMOTE_CONTROL_COMMAND_CHANNEL = 'wcv:remote-control-command';
export const WCV_REMOTE_CONTROL_COMMAND_ACK_CHANNEL = 'wcv:remote-control-command-ack';
export const WCV_RECLAIM_REMOTE_CONTROL_CHANNEL = 'wcv:reclaim-remote-control';

export interface WcvAgentCursorState {
  active: boolean;
  x: number;
  y: number;
  phase:
    | 'idle'
    | 'browsing'
    | 'clicking'
    | 'scrolling'
    | 'typing'
    | 'thinking'
    | 'loading'
    | 'done';
  clickSeq: number;
  intent?: string;
  label?: string;
}

export type RemoteControlResult =
  | { ok: true }
  | { ok: false; errorCode: 'FAILED_PRECONDITION' | 'DEADLINE_EXCEEDED'; error: string };

/** Begins to take cursor states and acknowledgements for the registry. Returns the end of it. */
export function activateRemoteControl(_registry: WcvBrowserRegistry): () => void {
  return () => {};
}

/** Forgets the states of tabs that are gone. */
export function sweepCursorStates(_registry: WcvBrowserRegistry): void {}

/** Fails for anything but a cursor state. */
export function pushCursorState(
  _registry: WcvBrowserRegistry,
  _tabKey: unknown,
  _state: unknown,
): void {}

/** Whether a command to that page was waiting for it. */
export function acknowledgeRemoteControlCommand(
  _registry: WcvBrowserRegistry,
  _page: WebContents,
  _acknowledgement: unknown,
): boolean {
  return false;
}

export function getWcvAgentCursorState(
  _tabKey: string,
  _registry: WcvBrowserRegistry,
): WcvAgentCursorState | null {
  return null;
}

export function onWcvAgentCursorStateChanged(
  _listener: (tabKey: string, state: WcvAgentCursorState | null) => void,
  _registry: WcvBrowserRegistry,
): () => void {
  return () => {};
}

/** Done at the deadline at the latest; never fails. */
export async function dispatchWcvRemoteControlCommand(
  _tabKey: string,
  _command: 'STOP',
  _registry: WcvBrowserRegistry,
  _deadlineMs = WCV_REMOTE_CONTROL_COMMAND_TIMEOUT_MS,
): Promise<RemoteControlResult> {
  return { ok: false, errorCode: 'FAILED_PRECONDITION', error: 'Inactive' };
}
