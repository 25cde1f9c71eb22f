import type { BrowserTabInfo } from '../../actuator/proto/gen/browser_viewer_pb.js';
import { dispatchWcvRemoteControlCommand } from '../../builtinBrowser/remoteControl.ts';
import { waitForNextDocument } from '../../builtinBrowser/tabs/eviction.ts';
import type { WcvTabEntry } from '../../builtinBrowser/tabs/tab.ts';
import { unexpected } from '../../util/unexpected.ts';
import { within } from '../../util/within.ts';
import { failed, Refusal } from '../refusal.ts';
import type { CaptureViewerMessage } from '../wire/channelMessages.ts';
import { actionOfMessage, mergeActions, type TabAction } from './tabActions.ts';
import type { BrowserViewerTabSnapshotController, TabServices } from './tabSnapshot.ts';

/**
 * Messages of data channels that may wait for their tab, by kind. Releases of buttons and keys count by
 * themselves, or one could be refused whose press still waits.
 */
const MAX_WAITING = { stop: 1, release: 64, other: 64 };
/** Timeout for an action on a page, after which the tab's next one begins. */
const ACTION_TIMEOUT_MS = 5000;
/**
 * Input that has waited longer than this for its turn is dropped: it was meant for what its viewer saw then.
 * Shorter than the timeout, so that input sent along with an event that times out is dropped as well.
 */
const MAX_INPUT_DELAY_MS = ACTION_TIMEOUT_MS - 500;

/** The action of a message that waits for its turn. */
interface QueuedMessage {
  action: TabAction;
  /** Asked when the message has its turn. */
  mayControl: () => boolean;
}

interface TabTaskQueue {
  tail: Promise<unknown>;
  /** Tasks that wait or run. */
  total: number;
  /** Messages that wait, by kind. */
  waiting: Record<keyof typeof MAX_WAITING, number>;
  /** The last task, if it is a message that still waits: the next one may be merged into it. */
  last?: QueuedMessage;
}

/** Carries out viewers' actions on tabs, one after the other on each tab. */
export class BrowserViewerTabDriver {
  readonly #services: TabServices;
  readonly #snapshot: BrowserViewerTabSnapshotController;
  readonly #queues = new Map<string, TabTaskQueue>();

  constructor(services: TabServices, snapshot: BrowserViewerTabSnapshotController) {
    this.#services = services;
    this.#snapshot = snapshot;
  }

  /**
   * Carries out a requested action, and returns the tab's state after it. `mayControl` is asked just
   * before.
   */
  async controlTab(
    tabKey: string,
    action: TabAction,
    mayControl: () => boolean,
  ): Promise<BrowserTabInfo> {
    const closed = 'Browser tab closed during control action';
    const isLate = lateness(action);
    return this.#enqueue(tabKey, async (entry) => {
      if (!entry) throw new Refusal('TAB_NOT_FOUND', 'Browser tab not found');
      if (action.type !== 'stop') {
        if (!mayControl()) throw new Refusal('CONTROL_REQUIRED', 'Active control lease required');
        if (entry.isAgentStepActive) {
          throw failed('Tab is under active agent control; stop the agent first');
        }
      }
      await this.#performInTime(entry, action, isLate);
      return this.#snapshot.buildBrowserTabInfo(this.#requireLive(tabKey, closed));
    }).catch((error) => this.#explain(tabKey, error, closed, 'Browser control action failed'));
  }

  /** Stops the agent that has the tab, if any, and then calls `grant`, which gives the viewer control. */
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
        throw failed('Tab remains under active agent control');
      }
      controller.focusHub(tabKey);
      controller.demote(tabKey, 'remote-control');
      return grant(this.#snapshot.buildBrowserTabInfo(entry));
    }).catch((error) => this.#explain(tabKey, error, closed, 'Take control failed'));
  }

  /** Carries out the action of a data channel's message. One that isn't possible is dropped silently. */
  async handleViewerMessage(
    tabKey: string,
    message: CaptureViewerMessage,
    mayControl: () => boolean,
  ): Promise<void> {
    const action = actionOfMessage(message);
    if (!action) return;
    const kind = kindOf(action);
    const queued: QueuedMessage = { action, mayControl };
    const mayRun = (entry: WcvTabEntry | undefined): entry is WcvTabEntry =>
      entry !== undefined && (kind === 'stop' || (!entry.isAgentStepActive && queued.mayControl()));
    if (!mayRun(this.#snapshot.getLiveOwnedEntry(tabKey))) return;
    const queue = this.#queueOf(tabKey);
    const merged = queue.last && mergeActions(queue.last.action, action);
    if (queue.last && merged) {
      Object.assign(queue.last, { action: merged, mayControl });
      return;
    }
    if (queue.waiting[kind] >= MAX_WAITING[kind]) return;
    queue.waiting[kind]++;
    const isLate = lateness(action);
    const done = this.#enqueue(tabKey, async (entry) => {
      queue.waiting[kind]--;
      if (queue.last === queued) queue.last = undefined;
      if (mayRun(entry)) await this.#performInTime(entry, queued.action, isLate);
    });
    queue.last = queued;
    await done.catch(() => {});
  }

  #queueOf(tabKey: string): TabTaskQueue {
    const waiting = { stop: 0, release: 0, other: 0 };
    const queue = this.#queues.get(tabKey) ?? { tail: Promise.resolve(), total: 0, waiting };
    this.#queues.set(tabKey, queue);
    return queue;
  }

  /** Runs the task after all others of its tab. The tab isn't evicted meanwhile. */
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
    queue.tail = result.catch((error) => {
      const isForeseen = error instanceof Refusal || !this.#snapshot.getLiveOwnedEntry(tabKey);
      if (!isForeseen) unexpected(error);
    });
    return result;
  }

  /** Carries out the action, or refuses input that comes too late. */
  async #performInTime(
    entry: WcvTabEntry,
    action: TabAction,
    isLate: () => boolean,
  ): Promise<void> {
    if (!isLate()) return this.#perform(entry, action);
    // The page may have got the press before it stood still.
    if (kindOf(action) === 'release') this.#services.controller.releaseInput(entry.tabKey);
    throw failed('The page does not answer');
  }

  async #perform(entry: WcvTabEntry, action: TabAction): Promise<void> {
    const { controller } = this.#services;
    const { tabKey, guest } = entry;
    const inTime = <T>(work: Promise<T>) => within(ACTION_TIMEOUT_MS, work);
    switch (action.type) {
      case 'stop':
        return this.#stopAgent(tabKey);
      case 'navigate': {
        const there = waitForNextDocument(entry).then(() => true);
        const mayGo = Promise.race([controller.navigate(tabKey, action.url), there]);
        // A navigation that still waits for its server goes on.
        if ((await inTime(mayGo)) !== false) return;
        this.#requireLive(tabKey, 'Browser tab closed while navigating');
        throw failed('Navigation rejected');
      }
      case 'history':
        // At either end of the history nothing happens, as in any browser.
        return void controller.navigateGuestHistory(tabKey, action.direction);
      case 'reload':
        return guest.reload();
      case 'mouse':
        return inTime(controller.dispatchMouseEvent(tabKey, action.params));
      case 'key':
        return inTime(controller.dispatchKeyEvent(tabKey, action.params));
      case 'paste':
        return inTime(controller.insertText(tabKey, action.text));
      case 'noop':
        return;
    }
  }

  /** Has the Hub page stop the agent that it runs on the tab. */
  async #stopAgent(tabKey: string): Promise<void> {
    const { registry } = this.#services;
    const result = await dispatchWcvRemoteControlCommand(tabKey, 'STOP', registry);
    if (result.ok) return;
    this.#requireLive(tabKey, 'Browser tab closed while stopping agent');
    throw failed(result.error || 'Failed to stop agent browser');
  }

  #requireLive(tabKey: string, otherwise: string): WcvTabEntry {
    const entry = this.#snapshot.getLiveOwnedEntry(tabKey);
    if (!entry) throw new Refusal('TAB_NOT_FOUND', otherwise);
    return entry;
  }

  /** Throws a refusal for any error. If the tab is gone, that is the reason. */
  #explain(tabKey: string, error: Error, closed: string, otherwise: string): never {
    if (error instanceof Refusal) throw error;
    this.#requireLive(tabKey, closed);
    throw failed(error.message || otherwise);
  }
}

function kindOf(action: TabAction): keyof typeof MAX_WAITING {
  if (action.type === 'stop') return 'stop';
  const isPointerOrKey = action.type === 'mouse' || action.type === 'key';
  const isRelease = isPointerOrKey && ['mouseReleased', 'keyUp'].includes(action.params.type);
  return isRelease ? 'release' : 'other';
}

/** Returns a function that tells whether the action is input that has waited too long since. */
function lateness({ type }: TabAction): () => boolean {
  const asked = performance.now();
  const isInput = type === 'mouse' || type === 'key' || type === 'paste';
  return () => isInput && performance.now() - asked >= MAX_INPUT_DELAY_MS;
}
