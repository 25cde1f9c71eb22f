import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import {
  BrowserViewerControlAction as Action,
  type BrowserTabInfo,
  type BrowserViewerRequest_Control as Control,
} from '../actuator/proto/gen/browser_viewer_pb.js';
import { dispatchWcvRemoteControlCommand } from '../builtinBrowser/remoteControl.ts';
import { nextDocumentOf } from '../builtinBrowser/tabs/eviction.ts';
import type { WcvTabEntry } from '../builtinBrowser/tabs/tab.ts';
import { within } from '../util/within.ts';
import type { CaptureViewerMessage } from './channelMessages.ts';
import {
  toCdpInputAction,
  type ViewerInputAction,
  validateProtoInputEvent,
} from './inputEvents.ts';
import { validateBrowserViewerNavigateUrl } from './navigateUrl.ts';
import { Refusal } from './refusal.ts';
import type { BrowserViewerTabSnapshotController, TabServices } from './tabSnapshot.ts';

/** How many messages of data channels may wait for their tab: one that stops the agent, and others. */
const MAX_WAITING = { stop: 1, other: 64 };
/** How long a page may hold up its tab's next action: it can load, or show a dialog, for ever. */
const PATIENCE_MS = 5000;

export type TabAction =
  ViewerInputAction | { type: 'reload' } | { type: 'navigate'; url: string } | { type: 'stop' };

/** Whether whoever asked still has the right to; judged when the action's turn comes. */
export type Lease = () => boolean;

const PLAIN_ACTIONS: Partial<Record<Action, TabAction>> = {
  [Action.STOP]: { type: 'stop' },
  [Action.BACK]: { type: 'history', direction: 'back' },
  [Action.FORWARD]: { type: 'history', direction: 'forward' },
  [Action.RELOAD]: { type: 'reload' },
};

/** What a request asks for; nothing if a field is wrong, or belongs to another action. */
export function parseControlOperation({ action, url, inputEvent }: Control): TabAction | undefined {
  if (action === Action.NAVIGATE) {
    return !inputEvent && validateBrowserViewerNavigateUrl(url)
      ? { type: 'navigate', url }
      : undefined;
  }
  if (url) return undefined;
  if (action !== Action.INPUT_EVENT) return inputEvent ? undefined : PLAIN_ACTIONS[action];
  const event = inputEvent && validateProtoInputEvent(inputEvent);
  return event && toCdpInputAction(event);
}

function actionOf(message: CaptureViewerMessage): TabAction | undefined {
  switch (message.type) {
    case 'stop':
    case 'reload':
      return { type: message.type };
    case 'back':
    case 'forward':
      return { type: 'history', direction: message.type };
    case 'navigate': {
      const { url } = message;
      return validateBrowserViewerNavigateUrl(url) ? { type: 'navigate', url } : undefined;
    }
    case 'input_event':
      return toCdpInputAction(message.event);
  }
}

/** What a message asks for, and whether it still may when its turn comes. */
interface Wish {
  action: TabAction;
  lease: Lease;
}

/**
 * Both wishes as one, where that is the same to the page. It takes one move or turn of the wheel for each
 * frame, and good mice tell of more: clicks would come late, and then not at all.
 */
function merge(earlier: TabAction, later: TabAction): TabAction | undefined {
  if (earlier.type !== 'mouse' || later.type !== 'mouse') return undefined;
  const [before, after] = [earlier.params, later.params];
  if (before.type !== after.type) return undefined;
  if (after.type === 'mouseMoved') return later;
  if (after.type !== 'mouseWheel' || before.modifiers !== after.modifiers) return undefined;
  const [deltaX, deltaY] = (['deltaX', 'deltaY'] as const).map(
    (side) => (before[side] ?? 0) + (after[side] ?? 0),
  );
  return { type: 'mouse', params: { ...after, deltaX, deltaY } };
}

interface TabTaskQueue {
  tail: Promise<unknown>;
  /** Tasks that wait or run. */
  total: number;
  /** Messages that wait. */
  waiting: Record<keyof typeof MAX_WAITING, number>;
  /** That of the last task, if it is a message that still waits. */
  last?: Wish;
}

/** Does to tabs what viewers ask for: on each tab one thing after the other, and none on a dead one. */
export class BrowserViewerTabDriver {
  readonly #services: TabServices;
  readonly #snapshot: BrowserViewerTabSnapshotController;
  readonly #queues = new Map<string, TabTaskQueue>();
  /** The mouse buttons that viewers hold down, by the page that feels them. */
  readonly #pressed = new WeakMap<WebContents, Set<Protocol.Input.MouseButton>>();

  constructor(services: TabServices, snapshot: BrowserViewerTabSnapshotController) {
    this.#services = services;
    this.#snapshot = snapshot;
  }

  /** Gives the tab as it is afterwards. */
  async controlTab(tabKey: string, action: TabAction, lease: Lease): Promise<BrowserTabInfo> {
    const closed = 'Browser tab closed during control action';
    return this.#enqueue(tabKey, async (entry) => {
      if (!entry) throw new Refusal('TAB_NOT_FOUND', 'Browser tab not found');
      if (action.type !== 'stop') {
        if (!lease()) throw new Refusal('CONTROL_REQUIRED', 'Active control lease required');
        if (entry.isAgentStepActive) {
          const why = 'Tab is under active agent control; stop the agent first';
          throw new Refusal('FAILED_PRECONDITION', why);
        }
      }
      await this.#perform(entry, action);
      return this.#snapshot.buildBrowserTabInfo(this.#requireLive(tabKey, closed));
    }).catch((error) => this.#explain(tabKey, error, closed, 'Browser control action failed'));
  }

  /** Stops the agent, if it has the tab, before the viewer gets it: `grant` runs before anything else. */
  async takeControlTab<Result>(
    tabKey: string,
    grant: (tab: BrowserTabInfo) => Result,
  ): Promise<Result> {
    const closed = 'Browser tab closed during takeControl';
    return this.#enqueue(tabKey, async (found) => {
      if (!found) throw new Refusal('TAB_NOT_FOUND', 'Browser tab not found');
      const { registry, controller } = this.#services;
      if (registry.isGuestAgentOwned(found.webContentsId)) await this.#stopAgent(tabKey);
      const entry = this.#requireLive(tabKey, closed);
      if (entry.isAgentStepActive) {
        throw new Refusal('FAILED_PRECONDITION', 'Tab remains under active agent control');
      }
      controller.focusHub(tabKey);
      controller.demote(tabKey, 'remote-control');
      return grant(this.#snapshot.buildBrowserTabInfo(entry));
    }).catch((error) => this.#explain(tabKey, error, closed, 'Take control failed'));
  }

  /** A message that can't be carried out is dropped without a word. */
  async handleViewerMessage(
    tabKey: string,
    message: CaptureViewerMessage,
    lease: Lease,
  ): Promise<void> {
    const action = actionOf(message);
    const kind = message.type === 'stop' ? 'stop' : 'other';
    const mayRun = (entry: WcvTabEntry | undefined, lease: Lease): entry is WcvTabEntry =>
      entry !== undefined && (kind === 'stop' || (!entry.isAgentStepActive && lease()));
    if (!action || !mayRun(this.#snapshot.getLiveOwnedEntry(tabKey), lease)) return;
    const queue = this.#queueOf(tabKey);
    const merged = queue.last && merge(queue.last.action, action);
    if (queue.last && merged) {
      Object.assign(queue.last, { action: merged, lease });
      return;
    }
    if (queue.waiting[kind] >= MAX_WAITING[kind]) return;
    queue.waiting[kind]++;
    const wish = { action, lease };
    const done = this.#enqueue(tabKey, async (entry) => {
      queue.waiting[kind]--;
      if (queue.last === wish) queue.last = undefined;
      if (mayRun(entry, wish.lease)) await this.#perform(entry, wish.action);
    });
    queue.last = wish;
    await done.catch(() => {});
  }

  /** Releases what a viewer has pressed and may no longer release itself. */
  async letGo(tabKey: string): Promise<void> {
    await this.#enqueue(tabKey, async (entry) => {
      const pressed = entry && this.#pressed.get(entry.guest);
      if (!pressed) return;
      this.#pressed.delete(entry.guest);
      const { input } = this.#services.controller.tabOf(entry);
      for (const button of pressed) {
        await within(PATIENCE_MS, input.letGo(button));
      }
    }).catch(() => {});
  }

  #queueOf(tabKey: string): TabTaskQueue {
    const waiting = { stop: 0, other: 0 };
    const queue = this.#queues.get(tabKey) ?? { tail: Promise.resolve(), total: 0, waiting };
    this.#queues.set(tabKey, queue);
    return queue;
  }

  /** Runs the task after all others of its tab, which can't be closed to save memory meanwhile. */
  #enqueue<Result>(
    tabKey: string,
    task: (entry: WcvTabEntry | undefined) => Promise<Result>,
  ): Promise<Result> {
    const { registry } = this.#services;
    const queue = this.#queueOf(tabKey);
    queue.total++;
    queue.last = undefined;
    const result = queue.tail
      .then(() =>
        registry.withOperationPin(tabKey, () => task(this.#snapshot.getLiveOwnedEntry(tabKey))),
      )
      .finally(() => {
        if (--queue.total === 0) this.#queues.delete(tabKey);
      });
    queue.tail = result.catch(() => {});
    return result;
  }

  async #perform(entry: WcvTabEntry, action: TabAction): Promise<void> {
    const { controller } = this.#services;
    const { tabKey, guest } = entry;
    const patiently = <T>(work: Promise<T>) => within(PATIENCE_MS, work);
    switch (action.type) {
      case 'stop':
        return this.#stopAgent(tabKey);
      case 'navigate': {
        const there = nextDocumentOf(entry).then(() => true);
        const mayGo = Promise.race([controller.navigate(tabKey, action.url), there]);
        // One that still waits for its server may go on.
        if ((await patiently(mayGo)) !== false) return;
        this.#requireLive(tabKey, 'Browser tab closed while navigating');
        throw new Refusal('FAILED_PRECONDITION', 'Navigation rejected');
      }
      case 'history':
        // At the end of the history nothing happens, as in any browser.
        return void controller.navigateGuestHistory(tabKey, action.direction);
      case 'reload':
        return guest.reload();
      case 'mouse':
        this.#notePressed(guest, action.params);
        return patiently(controller.dispatchMouseEvent(tabKey, action.params));
      case 'key':
        return patiently(controller.dispatchKeyEvent(tabKey, action.params));
      case 'paste':
        return patiently(controller.insertText(tabKey, action.text));
    }
  }

  #notePressed(guest: WebContents, event: Protocol.Input.DispatchMouseEventRequest): void {
    const { type, button = 'none' } = event;
    const pressed = this.#pressed.get(guest) ?? new Set();
    if (type === 'mousePressed') this.#pressed.set(guest, pressed.add(button));
    if (type === 'mouseReleased') pressed.delete(button);
  }

  /** Asks the Hub page that runs the agent. */
  async #stopAgent(tabKey: string): Promise<void> {
    const { registry } = this.#services;
    const result = await dispatchWcvRemoteControlCommand(tabKey, 'STOP', registry);
    if (result.ok) return;
    this.#requireLive(tabKey, 'Browser tab closed while stopping agent');
    throw new Refusal('FAILED_PRECONDITION', result.error || 'Failed to stop agent browser');
  }

  #requireLive(tabKey: string, otherwise: string): WcvTabEntry {
    const entry = this.#snapshot.getLiveOwnedEntry(tabKey);
    if (!entry) throw new Refusal('TAB_NOT_FOUND', otherwise);
    return entry;
  }

  /** Whatever else failed did so because the tab is gone, if it is. */
  #explain(tabKey: string, error: Error, closed: string, otherwise: string): never {
    if (error instanceof Refusal) throw error;
    this.#requireLive(tabKey, closed);
    throw new Refusal('FAILED_PRECONDITION', error.message || otherwise);
  }
}
