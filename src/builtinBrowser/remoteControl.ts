/**
 * The agent's cursor on a tab, as its Hub page draws it, for those who watch the tab from afar; and
 * their commands to the page that runs the agent.
 */
import { randomUUID } from 'node:crypto';
import type { WebContents } from 'electron';
import { isRecord } from '../util/isRecord.ts';
import type { HubWindow } from '../windows/registry.ts';
import type { WcvBrowserRegistry } from './browserRegistry.ts';
import { isTabKey } from './ipc/tabCalls.ts';

export const WCV_REMOTE_CONTROL_COMMAND_TIMEOUT_MS = 5000;
export const WCV_PUSH_CURSOR_STATE_CHANNEL = 'wcv:push-cursor-state';
export const WCV_REMOTE_CONTROL_COMMAND_CHANNEL = 'wcv:remote-control-command';
export const WCV_REMOTE_CONTROL_COMMAND_ACK_CHANNEL = 'wcv:remote-control-command-ack';
export const WCV_RECLAIM_REMOTE_CONTROL_CHANNEL = 'wcv:reclaim-remote-control';

const PHASES = [
  ...['idle', 'browsing', 'clicking', 'scrolling'],
  ...['typing', 'thinking', 'loading', 'done'],
] as const;
const MAX_LABEL_LENGTH = 512;

export interface WcvAgentCursorState {
  active: boolean;
  x: number;
  y: number;
  phase: (typeof PHASES)[number];
  clickSeq: number;
  intent?: string;
  label?: string;
}

export type RemoteControlResult =
  | { ok: true }
  | { ok: false; errorCode: 'FAILED_PRECONDITION' | 'DEADLINE_EXCEEDED'; error: string };

type CursorListener = (tabKey: string, state: WcvAgentCursorState | null) => void;

interface PendingCommand {
  page: WebContents;
  window: HubWindow;
  settle(result: RemoteControlResult): void;
}

const failed = (error: string): RemoteControlResult => ({
  ok: false,
  errorCode: 'FAILED_PRECONDITION',
  error,
});

/** One for each registry, made by whoever needs it first. */
class RemoteControlBridge {
  readonly listeners = new Set<CursorListener>();
  activation: symbol | undefined;
  #registry: WcvBrowserRegistry;
  #states = new Map<string, { state: WcvAgentCursorState; webContentsId: number }>();
  #commands = new Map<string, PendingCommand>();
  #watched = new WeakSet<object>();

  constructor(registry: WcvBrowserRegistry) {
    this.#registry = registry;
  }

  get isActive(): boolean {
    return this.activation !== undefined;
  }

  activate(): symbol {
    if (this.isActive) this.close();
    this.activation = Symbol('activation');
    return this.activation;
  }

  close(): void {
    this.activation = undefined;
    this.#sweep(() => true);
    this.#settleCommands(() => true, 'Closed');
    this.listeners.clear();
  }

  /** Forgets the states of tabs that are gone. */
  sweep(): void {
    this.#sweep(() => false);
  }

  push(tabKey: string, state: WcvAgentCursorState): void {
    if (!this.isActive) return;
    const entry = this.#liveTab(tabKey);
    if (entry) this.#states.set(tabKey, { state, webContentsId: entry.webContentsId });
    else this.#drop(tabKey);
    this.sweep();
    if (this.#states.get(tabKey)?.state === state) this.#notify(tabKey, state);
  }

  stateOf(tabKey: string): WcvAgentCursorState | null {
    this.sweep();
    const state = this.isActive ? this.#states.get(tabKey)?.state : undefined;
    return state ? { ...state } : null;
  }

  dispatch(tabKey: string, command: string, deadlineMs: number): Promise<RemoteControlResult> {
    const entry = this.#registry.getEntry(tabKey);
    const isInTime = Number.isFinite(deadlineMs) && deadlineMs > 0;
    const isSound = this.isActive && command === 'STOP' && isTabKey(tabKey) && isInTime;
    if (!isSound || !entry || this.#isGone(entry)) {
      return Promise.resolve(failed('Cannot dispatch command'));
    }
    const { hubSender: page, parentWindow: window } = entry;
    const requestId = randomUUID();
    return new Promise((resolve) => {
      const settle = (result: RemoteControlResult) => {
        if (!this.#commands.delete(requestId)) return;
        clearTimeout(deadline);
        resolve(result);
      };
      const deadline = setTimeout(
        () => settle({ ok: false, errorCode: 'DEADLINE_EXCEEDED', error: 'Timed out' }),
        deadlineMs,
      );
      this.#commands.set(requestId, { page, window, settle });
      this.#watchPage(page);
      this.#watchWindow(window);
      try {
        page.send(WCV_REMOTE_CONTROL_COMMAND_CHANNEL, { requestId, command, tabKey });
      } catch (error) {
        settle(failed((error as Error).message || 'Send failed'));
      }
    });
  }

  acknowledge(page: WebContents, requestId: string, result: RemoteControlResult): boolean {
    const command = this.#commands.get(requestId);
    if (command?.page !== page) return false;
    command.settle(result);
    return true;
  }

  #liveTab(tabKey: string) {
    const entry = this.#registry.getEntry(tabKey);
    return entry && !entry.crashed && !this.#isGone(entry) ? entry : undefined;
  }

  #isGone({
    guest,
    parentWindow,
    hubSender,
  }: Record<'guest' | 'hubSender', WebContents> & {
    parentWindow: HubWindow;
  }): boolean {
    return guest.isDestroyed() || parentWindow.isDestroyed() || hubSender.isDestroyed();
  }

  #sweep(isUnwanted: (tabKey: string) => boolean): void {
    for (const [tabKey, { webContentsId }] of [...this.#states]) {
      const entry = this.#liveTab(tabKey);
      if (!this.isActive || entry?.webContentsId !== webContentsId || isUnwanted(tabKey)) {
        this.#drop(tabKey);
        continue;
      }
      this.#watchPage(entry.hubSender);
      this.#watchWindow(entry.parentWindow);
      this.#watch(entry.guest, () => {
        this.#sweep((key) => this.#states.get(key)?.webContentsId === webContentsId);
      });
    }
  }

  #drop(tabKey: string): void {
    if (this.#states.delete(tabKey)) this.#notify(tabKey, null);
  }

  #notify(tabKey: string, state: WcvAgentCursorState | null): void {
    for (const listener of [...this.listeners]) {
      try {
        listener(tabKey, state && { ...state });
      } catch {}
    }
  }

  #settleCommands(matches: (command: PendingCommand) => boolean, error: string): void {
    for (const command of [...this.#commands.values()]) {
      if (matches(command)) command.settle(failed(error));
    }
  }

  #watchPage(page: WebContents): void {
    this.#watch(page, () => {
      this.#sweep((tabKey) => this.#registry.getEntry(tabKey)?.hubSender === page);
      this.#settleCommands((command) => command.page === page, 'Renderer closed');
    });
  }

  #watch(page: WebContents, react: () => void): void {
    if (this.#watched.has(page)) return;
    this.#watched.add(page);
    const reactWhileActive = () => {
      if (this.isActive) react();
    };
    page.on('render-process-gone', reactWhileActive);
    page.once('destroyed', reactWhileActive);
  }

  #watchWindow(window: HubWindow): void {
    if (this.#watched.has(window)) return;
    this.#watched.add(window);
    window.once('closed', () => {
      if (!this.isActive) return;
      this.#sweep((tabKey) => this.#registry.getEntry(tabKey)?.parentWindow === window);
      this.#settleCommands((command) => command.window === window, 'Window closed');
    });
  }
}

const bridges = new WeakMap<WcvBrowserRegistry, RemoteControlBridge>();

function bridgeOf(registry: WcvBrowserRegistry): RemoteControlBridge {
  const bridge = bridges.get(registry) ?? new RemoteControlBridge(registry);
  bridges.set(registry, bridge);
  return bridge;
}

/** Begins to take cursor states and acknowledgements for the registry. Returns the end of it. */
export function activateRemoteControl(registry: WcvBrowserRegistry): () => void {
  const bridge = bridgeOf(registry);
  const activation = bridge.activate();
  return () => {
    // A newer activation isn't ended by the end of an older one.
    if (bridge.activation !== activation) return;
    bridge.close();
    bridges.delete(registry);
  };
}

/** Forgets the states of tabs that are gone. */
export function sweepCursorStates(registry: WcvBrowserRegistry): void {
  bridges.get(registry)?.sweep();
}

/** Fails for anything but a cursor state. */
export function pushCursorState(
  registry: WcvBrowserRegistry,
  tabKey: unknown,
  pushed: unknown,
): void {
  const state = readCursorState(pushed);
  if (!isTabKey(tabKey) || !state) throw new Error('Invalid WCV cursor state');
  bridges.get(registry)?.push(tabKey, state);
}

/** A copy whose fields always stand in the same order, since watchers compare it as text. */
function readCursorState(value: unknown): WcvAgentCursorState | undefined {
  if (!isRecord(value)) return undefined;
  const { active, x, y, phase, clickSeq, intent, label } = value as unknown as WcvAgentCursorState;
  const isLabel = (text: unknown) =>
    text === undefined || (typeof text === 'string' && text.length <= MAX_LABEL_LENGTH);
  const isSound =
    typeof active === 'boolean' &&
    Number.isFinite(x) &&
    Number.isFinite(y) &&
    PHASES.includes(phase) &&
    Number.isInteger(clickSeq) &&
    clickSeq >= 0 &&
    isLabel(intent) &&
    isLabel(label);
  if (!isSound) return undefined;
  return {
    ...{ active, x, y, phase, clickSeq },
    ...(intent !== undefined && { intent }),
    ...(label !== undefined && { label }),
  };
}

/** Whether a command to that page was waiting for it. */
export function acknowledgeRemoteControlCommand(
  registry: WcvBrowserRegistry,
  page: WebContents,
  acknowledgement: unknown,
): boolean {
  const { requestId, ok, error } = isRecord(acknowledgement) ? acknowledgement : {};
  const isText = (text: unknown, least: number, most: number): text is string =>
    typeof text === 'string' && text.length >= least && text.length <= most;
  const isSound =
    isText(requestId, 1, 128) &&
    typeof ok === 'boolean' &&
    (error === undefined || isText(error, 0, 1024));
  if (!isSound) throw new Error('Invalid WCV remote-control command ack');
  const result: RemoteControlResult = ok
    ? { ok }
    : failed((error as string) || 'Remote-control command failed');
  return bridges.get(registry)?.acknowledge(page, requestId, result) ?? false;
}

export function getWcvAgentCursorState(
  tabKey: string,
  registry: WcvBrowserRegistry,
): WcvAgentCursorState | null {
  return bridges.get(registry)?.stateOf(tabKey) ?? null;
}

/** Subscriptions from before the activation are kept. */
export function onWcvAgentCursorStateChanged(
  listener: CursorListener,
  registry: WcvBrowserRegistry,
): () => void {
  const { listeners } = bridgeOf(registry);
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Done at the deadline at the latest; never fails. */
export async function dispatchWcvRemoteControlCommand(
  tabKey: string,
  command: 'STOP',
  registry: WcvBrowserRegistry,
  deadlineMs = WCV_REMOTE_CONTROL_COMMAND_TIMEOUT_MS,
): Promise<RemoteControlResult> {
  const bridge = bridges.get(registry);
  return bridge ? bridge.dispatch(tabKey, command, deadlineMs) : failed('Inactive');
}
