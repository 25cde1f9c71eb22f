/*
 * Plays the part of a desktop by recording calls and computing their results from a few fields.
 * Most calls pass through `#do`, which notes them, refuses them behind a fence, waits for the
 * test's hook and only then computes the result. A fence comes from `abort` or from user input; it
 * also stops the running calls in its scope, and holds until `clearAbort` or an executor event
 * removes it. Each snapshot starts a new epoch, and calls on elements need a ref from the latest
 * one. `describe`, `focused` and `resolveApp` bypass `#do`, so they work behind fences and don't
 * appear in `calls`.
 */
import {
  type AbortScope,
  type ComputerBackgroundDriver,
  ComputerDriverError,
  type ComputerMultiAgentDriver,
  type ComputerSurfaceDriver,
  type ScrollLines,
  type SurfaceCallOptions,
  type SurfaceDescription,
  type SurfaceElementTarget,
  type SurfaceExecutorEvent,
  type SurfaceMouseAction,
  type SurfaceUserInput,
  type SurfaceWindow,
} from '../../src/computerActuator/driver/contract.ts';

type Caller = Partial<SurfaceCallOptions>;

/** One call of the surface. */
export interface SurfaceCall {
  /**
   * For the mouse this is the type of the action, such as `click` or `drag`.
   */
  name: string;
  /** The arguments, without the options that all calls share. */
  args: Record<string, unknown>;
  actorId: string | undefined;
  /**
   * Undefined if the call came without a policy, which `focusApp` and `bindApp` permit.
   */
  allowedAppIds: string[] | undefined;
}

interface Running {
  actorId: string | undefined;
  /**
   * Rejects the call at once, even if its hook never finishes. It has no effect on a call that has
   * ended.
   */
  stop: (error: Error) => void;
  /**
   * Settles when the hook is done or the call is stopped. `clearAbort` waits for it.
   */
  ended: Promise<unknown>;
}

/**
 * Four bytes are too few for an image that decodes. The sizes in the results are computed apart
 * from it.
 */
const PNG = Uint8Array.of(0x89, 0x50, 0x4e, 0x47);
const APPS: Record<string, string> = {
  'example.notes': 'Notes',
  'example.browser': 'Browser',
};
const WINDOW_BOUNDS = { x: 100, y: 100, width: 400, height: 300 };
const ELEMENT_BOUNDS = { x: 120, y: 140, width: 80, height: 20 };

/**
 * A desktop in memory with two apps. It remembers every call, and notes those that its contract forbids, such
 * as one behind a fence.
 */
export class DesktopSurface
  implements ComputerSurfaceDriver, ComputerBackgroundDriver, ComputerMultiAgentDriver
{
  readonly surfaceId = 'desk';
  /**
   * Tests may change it. The pixel sizes are the points times the scale factor: 1512 × 2 = 3024
   * and 982 × 2 = 1964.
   */
  description: SurfaceDescription = {
    mainDisplay: {
      displayId: 1,
      widthPoints: 1512,
      heightPoints: 982,
      widthPixels: 3024,
      heightPixels: 1964,
      scaleFactor: 2,
    },
    permissions: { accessibility: true, screenCapture: true },
    osVersion: '15.1',
    executorVersion: '1.0',
    appConfinementVersion: 3,
  };
  /**
   * When false, a call that starts while another runs is noted as a fault, but still carried out.
   */
  agentsSideBySide = true;
  frontApp = 'example.notes';
  treeText = '';
  /**
   * Only a record of the last setting: `userInput` puts up its fence whether or not this is set.
   */
  armed = false;
  readonly calls: SurfaceCall[] = [];
  /** Calls that the contract forbids. */
  readonly faults: string[] = [];
  /** Gets each call before it is carried out: may hold it up, or fail it by throwing. */
  onCall?: (call: SurfaceCall) => unknown;
  /** Called before a fence is lifted, which waits for the result. */
  onClearAbort?: (scope?: AbortScope) => unknown;
  /** Called by `describe`, which waits for the result. */
  onDescribe?: () => unknown;

  /** Fences by the agent's id, and who put them up. The empty id stands for the whole surface. */
  readonly #fences = new Map<string, 'caller' | 'user'>();
  readonly #running = new Set<Running>();
  readonly #inputListeners = new Set<(input: SurfaceUserInput) => void>();
  readonly #executorListeners = new Set<(event: SurfaceExecutorEvent) => void>();
  #epoch = 0;

  /** The names of all calls so far. */
  get names(): string[] {
    return this.calls.map(({ name }) => name);
  }

  multiAgent(): boolean {
    return this.agentsSideBySide;
  }

  async describe(): Promise<SurfaceDescription> {
    // The state at the time of the call, however long the answer takes.
    const description = structuredClone(this.description);
    await this.onDescribe?.();
    return description;
  }

  /** The user touches mouse or keyboard. */
  userInput(reason: string): void {
    // The fence comes before the listeners, so a call that one of them makes is already refused.
    this.#fence('', 'user');
    for (const listener of this.#inputListeners) listener({ reason, observedAtMs: 1234 });
  }

  /**
   * Drops all fences and disarms before it tells the listeners, so they find the surface in its
   * reset state. Running calls aren't stopped.
   */
  executor(event: SurfaceExecutorEvent): void {
    this.#fences.clear();
    this.armed = false;
    for (const listener of this.#executorListeners) listener(event);
  }

  onUserInput(listener: (input: SurfaceUserInput) => void): () => void {
    this.#inputListeners.add(listener);
    return () => this.#inputListeners.delete(listener);
  }

  onExecutorEvent(listener: (event: SurfaceExecutorEvent) => void): () => void {
    this.#executorListeners.add(listener);
    return () => this.#executorListeners.delete(listener);
  }

  setTakeoverArmed(armed: boolean): void {
    this.armed = armed;
  }

  abort({ actorId = '' }: AbortScope = {}): void {
    this.#fence(actorId, 'caller');
  }

  async clearAbort(scope: AbortScope = {}): Promise<void> {
    const { actorId = '' } = scope;
    // Stopped calls reject, hence `allSettled`. The fence stays up meanwhile, so no new call in
    // its scope can get through.
    await Promise.allSettled(this.#runningOf(actorId).map(({ ended }) => ended));
    await this.onClearAbort?.(scope);
    // Lifts this one fence only. An agent whose own fence is gone is still refused while the whole
    // surface has one.
    this.#fences.delete(actorId);
  }

  capture({ maxLongEdgePx, ...caller }: SurfaceCallOptions & { maxLongEdgePx: number }) {
    return this.#do('capture', { maxLongEdgePx }, caller, () => {
      const { widthPoints, heightPoints } = this.description.mainDisplay;
      // Keeps the display's proportions, with its width as the long edge: a limit of 1000 gives
      // 1000 × 982 / 1512, rounded to 649.
      const heightPx = Math.round((maxLongEdgePx * heightPoints) / widthPoints);
      const focused = this.#focused();
      const display = this.description.mainDisplay;
      return { png: PNG, widthPx: maxLongEdgePx, heightPx, display, focused };
    });
  }

  mouse({ type, ...args }: SurfaceMouseAction, caller: SurfaceCallOptions): Promise<void> {
    return this.#input(type, args, caller);
  }

  key(keys: string, caller: SurfaceCallOptions): Promise<void> {
    return this.#input('key', { keys }, caller);
  }

  text(text: string, caller: SurfaceCallOptions): Promise<void> {
    return this.#input('text', { text }, caller);
  }

  focusApp(app: string, caller: Caller): Promise<{ appId: string }> {
    return this.#do('focusApp', { app }, caller, () => {
      // Happens only once the call has got through, so a stopped call leaves the front app as it
      // was.
      this.frontApp = appIdOf(app);
      return { appId: this.frontApp };
    });
  }

  async focused() {
    return this.#focused();
  }

  bindApp(app: string, caller: Caller) {
    const appId = appIdOf(app);
    const bound = { appId, appName: APPS[appId] ?? appId, pid: 7 };
    return this.#do('bindApp', { app }, caller, () => bound);
  }

  axSnapshot({
    appId: app,
    policy,
    signal,
    actor,
    ...args
  }: SurfaceCallOptions & { appId: string; includeMenubar: boolean; windowId?: number }) {
    const appId = appIdOf(app);
    const caller = { policy, signal, actor };
    return this.#do('axSnapshot', { appId, ...args }, caller, () => {
      // Checked before the epoch goes up, so a refused snapshot leaves the earlier refs valid.
      confine(appId, policy);
      const epoch = ++this.#epoch;
      // The ref carries the epoch: `s1:e1` in the first snapshot, `s2:e1` in the second, after
      // which `s1:e1` is stale.
      const text = this.treeText || `s${epoch}:e1 button "OK" of ${appId}`;
      return { text, epoch, nodeCount: 1, truncated: false, appId };
    });
  }

  axPress(ref: string, caller: SurfaceCallOptions) {
    return this.#element('axPress', ref, {}, caller);
  }

  axSelect(ref: string, caller: SurfaceCallOptions) {
    return this.#element('axSelect', ref, {}, caller);
  }

  axScroll(ref: string, lines: ScrollLines, caller: SurfaceCallOptions) {
    return this.#element('axScroll', ref, { ...lines }, caller);
  }

  axSetValue(
    ref: string,
    text: string,
    { confirm, ...caller }: SurfaceCallOptions & { confirm: boolean },
  ) {
    return this.#element('axSetValue', ref, { text, confirm }, caller);
  }

  clickRef(ref: string, caller: SurfaceCallOptions) {
    return this.#element('clickRef', ref, {}, caller);
  }

  windowScreenshot({
    appId: app,
    maxLongEdgePx,
    windowId = 5,
    ...caller
  }: SurfaceCallOptions & { appId: string; windowId?: number; maxLongEdgePx: number }) {
    const appId = appIdOf(app);
    const { x, y, width: widthPoints, height: heightPoints } = WINDOW_BOUNDS;
    const place = { x, y, widthPoints, heightPoints, scaleFactor: 2 };
    const targetWindow: SurfaceWindow = { windowId, title: 'Window', ...place };
    return this.#do('windowScreenshot', { appId, windowId }, caller, () => {
      confine(appId, caller.policy);
      return { png: PNG, widthPx: 800, heightPx: 600, targetWindow, appId };
    });
  }

  async resolveApp(app: string): Promise<string | undefined> {
    const appId = appIdOf(app);
    return appId in APPS ? appId : undefined;
  }

  #focused() {
    const appName = APPS[this.frontApp] ?? '';
    return { appName, appId: this.frontApp, pid: 7, windowTitle: `${appName} window` };
  }

  /**
   * Input goes to whichever app is in front once the hook is done, so that app is the one checked
   * against the policy.
   */
  #input(name: string, args: Record<string, unknown>, caller: SurfaceCallOptions): Promise<void> {
    return this.#do(name, args, caller, () => confine(this.frontApp, caller.policy));
  }

  #element(
    name: string,
    ref: string,
    args: Record<string, unknown>,
    caller: SurfaceCallOptions,
  ): Promise<SurfaceElementTarget> {
    return this.#do(name, { ref, ...args }, caller, () => {
      // The colon matters: without it, a ref `s12:e1` would pass in epoch 1.
      if (!ref.startsWith(`s${this.#epoch}:`)) {
        throw new ComputerDriverError('STALE_REF', 'STALE_REF: take a new snapshot');
      }
      const [appId = ''] = caller.policy.allowedAppIds;
      return { appId, bounds: ELEMENT_BOUNDS, windowBounds: WINDOW_BOUNDS };
    });
  }

  /**
   * The path of each recorded call. `result` runs last and only if nothing stopped the call, so a
   * failed call changes no state beyond the records.
   */
  async #do<T>(
    name: string,
    args: Record<string, unknown>,
    { actor, policy }: Caller,
    result: () => T,
  ): Promise<T> {
    const actorId = actor?.id;
    const call = { name, args, actorId, allowedAppIds: policy?.allowedAppIds };
    // Recorded before the checks, so refused calls are in `calls` too.
    this.calls.push(call);
    // The whole surface's fence and the agent's own. Without an actor both lookups find the same
    // one.
    const fences = [this.#fences.get(''), this.#fences.get(actorId ?? '')];
    // Only a fence put up through `abort` makes the call a fault. Behind a user's fence it is
    // refused without a note.
    if (fences.includes('caller')) this.faults.push(`${name} behind a fence`);
    if (fences.some(Boolean)) throw takeover();
    // The call itself isn't in the set yet, so any entry is another call.
    if (!this.agentsSideBySide && this.#running.size > 0) {
      this.faults.push(`${name} beside ${[...this.#running][0]?.actorId}`);
    }
    const { promise: stopped, reject: stop } = Promise.withResolvers<never>();
    // `Promise.try` turns an error that the hook throws at once into a rejection. If `stop` wins
    // the race, the hook runs on, but its outcome is ignored.
    const work = Promise.race([Promise.try(() => this.onCall?.(call)), stopped]);
    const running = { actorId, stop, ended: work };
    this.#running.add(running);
    try {
      await work;
    } finally {
      // Also needed after a failure, or later calls would be noted as running beside one that has
      // ended.
      this.#running.delete(running);
    }
    return result();
  }

  /**
   * A scope holds one fence, so a new one replaces the old, along with who put it up.
   */
  #fence(actorId: string, by: 'caller' | 'user'): void {
    this.#fences.set(actorId, by);
    for (const { stop } of this.#runningOf(actorId)) stop(takeover());
  }

  /**
   * The empty id selects the calls of all agents. The result is a copy, unaffected when calls
   * leave the set.
   */
  #runningOf(actorId: string): Running[] {
    return [...this.#running].filter((each) => !actorId || each.actorId === actorId);
  }
}

const takeover = () => new ComputerDriverError('USER_TAKEOVER', 'USER_TAKEOVER: the user is here');

/**
 * Finds the id for a name and returns anything else unchanged, so ids and unknown apps pass
 * through.
 */
const appIdOf = (app: string) => Object.keys(APPS).find((id) => APPS[id] === app) ?? app;

/**
 * An empty list refuses every app.
 */
function confine(appId: string, { allowedAppIds }: SurfaceCallOptions['policy']): void {
  if (allowedAppIds.includes(appId)) return;
  const text = `APP_NOT_ALLOWED: ${appId}`;
  throw new ComputerDriverError('APP_NOT_ALLOWED', text, { appId });
}
