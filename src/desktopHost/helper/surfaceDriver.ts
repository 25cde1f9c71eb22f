/*
 * Turns calls on a desktop surface into requests to the desktop helper, and the helper's replies
 * into typed records. Actions, captures and accessibility snapshots share one private path: it
 * adds policy and actor, waits with a timeout, throws on a reply that isn't ok and then notes the
 * reached target for previews. Lookups, aborts and takeover arming call the helper directly, so
 * they note no target and handle failures themselves. Takeover, ready and exit events from the
 * helper are passed on to the listeners registered here. Whether agents have queues of their own
 * is known only once the desktop has been described.
 */
import type {
  AbortScope,
  ComputerBackgroundDriver,
  ComputerMultiAgentDriver,
  ComputerSurfaceDriver,
  ScrollLines,
  SurfaceAxSnapshot,
  SurfaceBoundApp,
  SurfaceCallOptions,
  SurfaceCapture,
  SurfaceDescription,
  SurfaceElementTarget,
  SurfaceExecutorEvent,
  SurfaceFocusedApp,
  SurfaceMouseAction,
  SurfaceUserInput,
  SurfaceWindowCapture,
} from '../../computerActuator/driver/contract.ts';
import { isRecord } from '../../util/isRecord.ts';
import {
  type AgentRequestName,
  type PreviewTarget,
  PreviewTargets,
} from '../preview/previewTargets.ts';
import type { DesktopHelperLike } from './desktopHelper.ts';
import type { HelperReply } from './helperChild.ts';
import type { SurfaceInformation } from './helperProbe.ts';
import { numberOf, someText, textOf, uint32Of } from './helperValues.ts';
import {
  actorArgs,
  browserPagesOf,
  displayOf,
  driverErrorOf,
  elementTargetOf,
  focusedOf,
  INPUT_TIMEOUT_MS,
  imageOf,
  mouseOp,
  policyArgs,
  typeTimeoutMs,
  windowOf,
} from './surfaceWire.ts';

/** Timeout of requests for which the helper may have to start an app and wait for its first window. */
const OPEN_APP_TIMEOUT_MS = 25_000;
/**
 * A capture gets 15 seconds, where an input without a timeout of its own gets 10.
 */
const CAPTURE_TIMEOUT_MS = 15_000;
/** Timeout of requests that only look something up. */
const LOOK_TIMEOUT_MS = 5000;

interface MacSurfaceOptions {
  helper: DesktopHelperLike;
  surfaceId: string;
  /** Describes the desktop as long as the helper was never needed. */
  idleProbe?: () => Promise<SurfaceInformation>;
}

/**
 * Used for a window capture whose reply holds no window record, so that its target window is
 * present with zeros instead of being undefined.
 */
const NO_WINDOW = {
  windowId: 0,
  title: '',
  x: 0,
  y: 0,
  widthPoints: 0,
  heightPoints: 0,
  scaleFactor: 0,
};

/**
 * A Mac's desktop. Each primitive is one request to the desktop helper, which alone decides what is
 * allowed: it gets the policy with every request that could touch anything.
 */
export class MacComputerSurfaceDriver
  implements ComputerSurfaceDriver, ComputerBackgroundDriver, ComputerMultiAgentDriver
{
  readonly surfaceId: string;
  readonly #helper: DesktopHelperLike;
  readonly #idleProbe: MacSurfaceOptions['idleProbe'];
  readonly #targets = new PreviewTargets();
  readonly #inputListeners = new Set<(input: SurfaceUserInput) => void>();
  readonly #executorListeners = new Set<(event: SurfaceExecutorEvent) => void>();
  /**
   * Stays false until describe() has succeeded once, and is set anew by each later success.
   */
  #hasAgentQueues = false;

  constructor({ helper, surfaceId, idleProbe }: MacSurfaceOptions) {
    this.surfaceId = surfaceId;
    this.#helper = helper;
    this.#idleProbe = idleProbe;
    helper.onTakeover(({ reason, observed_at_unix_ms }) => {
      const input = { reason: textOf(reason), observedAtMs: numberOf(observed_at_unix_ms) };
      // Goes through a copy of the set, so a listener may unsubscribe itself or add others while
      // it is called without changing this round.
      for (const listener of [...this.#inputListeners]) listener(input);
    });
    helper.onReady(() => this.#tellExecutor({ state: 'ready' }));
    helper.onExit((reason) => this.#tellExecutor({ state: 'exited', reason }));
  }

  async describe(): Promise<SurfaceDescription> {
    // Both flags are read before anything is awaited. The idle probe answers only if one was given
    // and the helper neither runs nor was ever started.
    const { running, started } = this.#helper;
    // After a crash the helper is asked itself, as it may not work any more.
    const information =
      this.#idleProbe && !running && !started
        ? await this.#idleProbe()
        : await this.#helper.probe();
    const { geometry, grants, os_version, helper_version, confinement_version } = information;
    const mainDisplay = displayOf(geometry);
    // Thrown before the queue flag is touched, so a bad probe leaves the last known value in
    // place.
    if (!mainDisplay || !isRecord(grants)) throw new Error('helper probe: no geometry or grants');
    // Only a literal true counts: a helper that doesn't report the field is treated as having no
    // queues.
    this.#hasAgentQueues = information.agent_queues === true;
    // Permissions count as granted only if exactly true. A confinement version that is no integer,
    // such as 2.5 or "2", becomes 0.
    return {
      mainDisplay,
      permissions: {
        accessibility: grants.accessibility === true,
        screenCapture: grants.screen_recording === true,
      },
      osVersion: textOf(os_version),
      executorVersion: textOf(helper_version),
      appConfinementVersion: Number.isInteger(confinement_version)
        ? uint32Of(confinement_version)
        : 0,
    };
  }

  async capture({
    maxLongEdgePx,
    ...caller
  }: SurfaceCallOptions & { maxLongEdgePx: number }): Promise<SurfaceCapture> {
    const fields = { max_long_edge_px: maxLongEdgePx };
    const reply = await this.#do('screenshot', fields, caller, CAPTURE_TIMEOUT_MS);
    // Display, focused app and pages are undefined if the reply lacks them. That doesn't fail the
    // capture, while describe() throws without a display.
    return {
      ...imageOf(reply),
      display: displayOf(reply.geometry),
      focused: focusedOf(reply.focused),
      browserPages: browserPagesOf(reply.browser_pages),
      windowOffDisplay: someText(reply.window_off_display),
    };
  }

  async mouse(action: SurfaceMouseAction, caller: SurfaceCallOptions): Promise<void> {
    const { op, fields } = mouseOp(action);
    await this.#do(op, fields, caller);
  }

  async key(keys: string, caller: SurfaceCallOptions): Promise<void> {
    await this.#do('key', { keys }, caller);
  }

  async text(text: string, caller: SurfaceCallOptions): Promise<void> {
    // The timeout grows with the text, since a fixed one would end the wait while a long text is
    // still being typed.
    await this.#do('type', { text }, caller, typeTimeoutMs(text));
  }

  /**
   * The caller's type leaves out the policy, so #do sends just the app and the actor. The long
   * timeout leaves room for an app that must first start.
   */
  async focusApp(app: string, caller: Omit<SurfaceCallOptions, 'policy'>) {
    const reply = await this.#do('focus_app', { app }, caller, OPEN_APP_TIMEOUT_MS);
    return { appId: textOf(reply.resolved_bundle_id) };
  }

  async focused(): Promise<SurfaceFocusedApp | undefined> {
    // Bypasses #do, so a failed reply gives undefined instead of an error, and looking up the
    // focus doesn't count as reaching an app.
    const { ok, focused } = await this.#helper.call('focused', {}, LOOK_TIMEOUT_MS);
    return ok === true ? focusedOf(focused) : undefined;
  }

  async bindApp(app: string, caller: Omit<SurfaceCallOptions, 'policy'>): Promise<SurfaceBoundApp> {
    const reply = await this.#do('bind_app', { app }, caller, OPEN_APP_TIMEOUT_MS);
    return {
      appId: textOf(reply.resolved_bundle_id),
      appName: textOf(reply.app_name),
      pid: uint32Of(reply.pid),
    };
  }

  async axSnapshot({
    appId: app,
    includeMenubar,
    windowId: window_id,
    ...caller
  }: SurfaceCallOptions & {
    appId: string;
    includeMenubar: boolean;
    windowId?: number;
  }): Promise<SurfaceAxSnapshot> {
    // The window id stays undefined if the caller names no window, and the menu bar is included
    // only for an exact true.
    const fields = { app, include_menubar: includeMenubar === true, window_id };
    const reply = await this.#do('ax_snapshot', fields, caller);
    // The target window may be undefined here, unlike in windowScreenshot(), which fills in zeros.
    return {
      text: textOf(reply.text),
      epoch: numberOf(reply.epoch),
      nodeCount: numberOf(reply.node_count),
      truncated: reply.truncated === true,
      targetWindow: windowOf(reply.window),
      appId: someText(reply.bundle_id),
    };
  }

  axPress(ref: string, caller: SurfaceCallOptions): Promise<SurfaceElementTarget> {
    return this.#element('ax_press', { ref }, caller);
  }

  axSetValue(
    ref: string,
    text: string,
    { confirm, ...caller }: SurfaceCallOptions & { confirm: boolean },
  ): Promise<SurfaceElementTarget> {
    // The confirm flag is taken out of the caller's options and sent as a strict boolean among the
    // request's own fields.
    return this.#element('ax_set_value', { ref, text, confirm: confirm === true }, caller);
  }

  axSelect(ref: string, caller: SurfaceCallOptions): Promise<SurfaceElementTarget> {
    return this.#element('ax_select', { ref }, caller);
  }

  axScroll(
    ref: string,
    { deltaXLines: dx, deltaYLines: dy }: ScrollLines,
    caller: SurfaceCallOptions,
  ): Promise<SurfaceElementTarget> {
    return this.#element('ax_scroll', { ref, dx, dy }, caller);
  }

  clickRef(ref: string, caller: SurfaceCallOptions): Promise<SurfaceElementTarget> {
    // Gets 25 seconds, while the other element actions pass no timeout and so get the default of
    // 10.
    return this.#element('click_ref', { ref }, caller, OPEN_APP_TIMEOUT_MS);
  }

  async resolveApp(app: string): Promise<string | undefined> {
    // Bypasses #do, which would throw even for an app that doesn't exist and would note a
    // successful lookup as a preview target.
    const reply = await this.#helper.call('resolve_app', { app }, LOOK_TIMEOUT_MS);
    if (reply.ok === true) return someText(reply.bundle_id);
    // No other failure means that there is no such app.
    if (reply.error_code === 'APP_NOT_FOUND') return undefined;
    throw driverErrorOf(reply);
  }

  async windowScreenshot({
    appId: app,
    maxLongEdgePx,
    windowId: window_id,
    ...caller
  }: SurfaceCallOptions & {
    appId: string;
    windowId?: number;
    maxLongEdgePx: number;
  }): Promise<SurfaceWindowCapture> {
    const fields = { app, max_long_edge_px: maxLongEdgePx, window_id };
    const reply = await this.#do('window_screenshot', fields, caller, CAPTURE_TIMEOUT_MS);
    // The zeros are copied, so that a caller who changes its record can't change the shared
    // constant.
    return {
      ...imageOf(reply),
      targetWindow: windowOf(reply.window) ?? { ...NO_WINDOW },
      browserPages: browserPagesOf(reply.browser_pages),
      appId: someText(reply.bundle_id),
    };
  }

  multiAgent(): boolean {
    return this.#hasAgentQueues;
  }

  /** The helper serves `abort` while it works. One that doesn't run has no fences. */
  abort(scope?: AbortScope): void {
    // Without an actor id the request has no fields and so names no agent. The reply isn't
    // awaited, so the caller goes on at once.
    if (this.#helper.running) void this.#helper.call('abort', actorArgs({ id: scope?.actorId }));
  }

  async clearAbort(scope?: AbortScope): Promise<void> {
    if (!this.#helper.running) return;
    // Awaited, unlike the abort, so that the caller goes on only after the helper has answered.
    await this.#helper.call('clear_abort', actorArgs({ id: scope?.actorId }));
  }

  setTakeoverArmed(armed: boolean): void {
    // Arming is sent even if the helper isn't running, but disarming is then skipped, as there is
    // nothing to disarm.
    if (armed || this.#helper.running) void this.#helper.call('arm_takeover', { armed });
  }

  onUserInput(listener: (input: SurfaceUserInput) => void): () => void {
    // A listener added twice is held once, so the first returned function that runs removes it for
    // both.
    this.#inputListeners.add(listener);
    return () => this.#inputListeners.delete(listener);
  }

  onExecutorEvent(listener: (event: SurfaceExecutorEvent) => void): () => void {
    this.#executorListeners.add(listener);
    return () => this.#executorListeners.delete(listener);
  }

  /** The apps and displays that the agents' calls reached, the latest first. */
  previewTargets(): PreviewTarget[] {
    return this.#targets.list();
  }

  onPreviewTargets(listener: () => void): () => void {
    return this.#targets.onChange(listener);
  }

  notePreviewTarget(app: string, { policy, actor }: Omit<SurfaceCallOptions, 'signal'>): void {
    // Notes the app as if it had been bound, with an empty reply and without a request to the
    // helper.
    this.#targets.note('bind_app', { app, ...policyArgs(policy), ...actorArgs(actor) }, {});
  }

  forgetPreviewTargets(actorId: string): void {
    this.#targets.forget(actorId);
  }

  #tellExecutor(event: SurfaceExecutorEvent): void {
    for (const listener of [...this.#executorListeners]) listener(event);
  }

  /**
   * An omitted timeout is passed on as undefined, for which the default of #do applies.
   */
  async #element(
    op: AgentRequestName,
    fields: object,
    caller: SurfaceCallOptions,
    timeoutMs?: number,
  ): Promise<SurfaceElementTarget> {
    return elementTargetOf(await this.#do(op, fields, caller, timeoutMs));
  }

  async #do(
    op: AgentRequestName,
    fields: object,
    { policy, actor }: Partial<SurfaceCallOptions>,
    timeoutMs = INPUT_TIMEOUT_MS,
  ): Promise<HelperReply> {
    // Policy and actor are spread last, so a field of the same name can't replace them. Without a
    // policy or an actor id, their keys are absent.
    const request = { ...fields, ...(policy && policyArgs(policy)), ...actorArgs(actor) };
    const reply = await this.#helper.call(op, request, timeoutMs);
    // Anything but a literal true is a failure. Throwing before the note keeps failed calls out of
    // the preview targets.
    if (reply.ok !== true) throw driverErrorOf(reply);
    // Gets the request as it was sent, with policy and actor, not just the caller's fields.
    this.#targets.note(op, request, reply);
    return reply;
  }
}
