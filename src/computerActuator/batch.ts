import { create } from '@bufbuild/protobuf';
import type { BlobInit } from '../actuator/contract.ts';
import {
  type ComputerAction,
  type ComputerActionResult,
  ComputerActionResultSchema,
  ComputerActionType,
  type ComputerRequest,
  type ComputerResult,
  ComputerResultSchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import { truncateUtf8 } from '../util/utf8.ts';
import { ActionCalls, type Reached } from './actionCalls.ts';
import type { ComputerActuator, ComputerRun } from './actuator.ts';
import type { Advertisement } from './advertisement.ts';
import type { ActivityEvent } from './agents.ts';
import {
  ComputerDriverError,
  type SurfaceCapture,
  type SurfaceDescription,
  type SurfaceDisplay,
  type SurfaceFocusedApp,
  type SurfaceImage,
  supportsBackground,
} from './driver/contract.ts';
import { confinementOutdated, ERR_TEXT, failure, SCRIPT_ENDED } from './errors.ts';
import {
  MAX_ACTIONS,
  MAX_APP_ID_BYTES,
  MAX_AX_SNAPSHOT_BYTES,
  MAX_HOST_BYTES,
  MAX_OFF_DISPLAY_BYTES,
  MAX_SETTLE_MS,
  MAX_TEXT_RUNES,
  MAX_WAIT_MS,
} from './limits.ts';
import {
  actionKind,
  driverCallFor,
  geometryChanged,
  isForegroundAction,
  isForegroundBatch,
  isPointerAction,
  requiredConfinement,
} from './operations.ts';
import { hintedPlacement } from './visualHint.ts';
import {
  setFocused,
  toProtoBrowserPages,
  toProtoGeometry,
  toProtoRect,
  toProtoWindowGeometry,
  truncateSnapshot,
} from './wire.ts';

const { SCREENSHOT, WAIT, TYPE, DRAG, SCROLL, AX_SCROLL } = ComputerActionType;

/** After these failures of an action the desktop isn't looked at again. */
const ENDS_READING = new Set(['PERMISSION_MISSING', 'SCREEN_LOCKED', 'USER_TAKEOVER']);

export interface BatchOutput {
  result: ComputerResult;
  /** The final frame. */
  blob?: BlobInit;
  /** What a script has named. */
  extraBlobs?: BlobInit[];
  /** The tree that the last action read isn't whole. */
  axTruncated?: boolean;
}

/** The batch is one call of a script, which looks at the desktop by itself. */
export interface ScriptCallContext {
  /** Of a moment ago. */
  description: SurfaceDescription;
  /** Press the element as the user would. */
  clickRef: boolean;
  ended: () => boolean;
}

/** Runs the actions of one request on the surface. The user may end it at each wait. */
export class Batch {
  readonly #actuator: ComputerActuator;
  readonly #advertisement: Advertisement;
  readonly #request: ComputerRequest;
  readonly #run: ComputerRun;
  readonly #script: ScriptCallContext | undefined;
  readonly #calls: ActionCalls;
  readonly #result = create(ComputerResultSchema, { ok: true });
  #frame: BlobInit | undefined;
  #axTruncated = false;
  /** Only then the display is looked at: else the screen is the user's own. */
  readonly #foreground: boolean;
  /** Ends with a picture of the display. */
  #capture: boolean;
  #screenshots = 0;
  /** Something was done whose effect may take a moment to show. */
  #unsettled = false;
  /** Nothing of the desktop may be read any more. */
  #blind = false;

  constructor(
    actuator: ComputerActuator,
    advertisement: Advertisement,
    request: ComputerRequest,
    run: ComputerRun,
    script?: ScriptCallContext,
  ) {
    this.#actuator = actuator;
    this.#advertisement = advertisement;
    this.#request = request;
    this.#run = run;
    this.#script = script;
    this.#calls = new ActionCalls(actuator, request, run);
    this.#foreground = isForegroundBatch(request) || script?.clickRef === true;
    this.#capture = this.#foreground && request.captureAfter;
  }

  /** Fails only when the surface can't be described. */
  async run(): Promise<BatchOutput> {
    const refusal = this.#refusal();
    if (refusal) {
      this.#fail(refusal);
      return { result: this.#result };
    }
    const { signal } = this.#run.context;
    const description =
      this.#script?.description ?? (await this.#actuator.driver.describe({ signal }));
    if (this.#admits(description)) await this.#runActions();
    await this.#readTree();
    await this.#readDisplay(description);
    if (!this.#script) await this.#readFocused();
    this.#heedFence();
    const mode = this.#foreground ? 'foreground' : 'background';
    if (!this.#script) this.#tell({ kind: 'done', mode, ok: this.#result.ok });
    return { result: this.#result, blob: this.#frame, axTruncated: this.#axTruncated };
  }

  /** Why it doesn't even begin. */
  #refusal(): string | undefined {
    const { actions } = this.#request;
    const fence = this.#actuator.admit(this.#request, this.#run);
    if (fence) return fence;
    const usesPointer = actions.some((action) => this.#isInput(action));
    if (usesPointer && !this.#actuator.claimPointer(this.#run)) return ERR_TEXT.POINTER_BUSY;
    if (actions.length <= MAX_ACTIONS) return undefined;
    return `ACTION_FAILED: batch has ${actions.length} actions (max ${MAX_ACTIONS})`;
  }

  /** Whether the surface still is what the request was made for. */
  #admits(description: SurfaceDescription): boolean {
    const level = this.#advertisement.level(description);
    const need = requiredConfinement(this.#request);
    if (level < need) {
      this.#blind = true;
      // No input before the language server knows of the new level.
      void this.#advertisement.refreshHello();
      this.#fail(confinementOutdated(level, need, 'this request requires'));
      return false;
    }
    if (!this.#fence) this.#actuator.followMode(this.#request, this.#run);
    if (this.#foreground && geometryChanged(this.#request, description.mainDisplay)) {
      this.#capture = true;
      this.#fail(ERR_TEXT.GEOMETRY_CHANGED);
      return false;
    }
    return true;
  }

  /** Looking at the screen leaves it to others. */
  #isInput(action: ComputerAction): boolean {
    if (this.#script?.clickRef) return true;
    return isForegroundAction(action) && action.type !== SCREENSHOT;
  }

  async #runActions(): Promise<void> {
    for (const [index, action] of this.#request.actions.entries()) {
      if (this.#fence) return;
      if (this.#script?.ended()) return this.#fail(SCRIPT_ENDED);
      const outcome = create(ComputerActionResultSchema, { index, ok: true });
      await this.#runAction(action, outcome);
      this.#result.results.push(outcome);
      const { ok, error, errorCode } = outcome;
      if (!ok) {
        this.#blind = ENDS_READING.has(errorCode);
        return this.#fail(error, errorCode);
      }
      this.#result.completedActions++;
    }
  }

  async #runAction(action: ComputerAction, outcome: ComputerActionResult): Promise<void> {
    // What happens on the display may change the window that was captured.
    if (isForegroundAction(action) && this.#result.windowGeometry) this.#dropFrame();
    if (action.type === SCREENSHOT) {
      this.#capture = true;
      this.#screenshots++;
      return;
    }
    let reached: Reached = {};
    if (action.type === WAIT) {
      await this.#wait(action.waitMs, MAX_WAIT_MS);
      this.#capture = this.#foreground && !this.#script;
    } else {
      reached = await this.#callDriver(action, outcome);
    }
    if (outcome.errorCode !== 'USER_TAKEOVER') this.#tellAction(action, outcome, reached);
  }

  async #callDriver(action: ComputerAction, outcome: ComputerActionResult): Promise<Reached> {
    const call = driverCallFor(action);
    const runes = action.type === TYPE ? [...action.text].length : 0;
    const refuse = (text: string) => {
      Object.assign(outcome, failure(`ACTION_FAILED: ${text}`));
      return {};
    };
    if (runes > MAX_TEXT_RUNES) {
      return refuse(`text has ${runes} characters (max ${MAX_TEXT_RUNES})`);
    }
    if (!call) return refuse(`unsupported action type ${action.type}`);
    this.#unsettled = true;
    try {
      const reached = await this.#calls.perform(call, this.#script?.clickRef);
      const { appId = '', bounds, tree, window } = reached;
      outcome.resolvedBundleId = truncateUtf8(appId, MAX_APP_ID_BYTES);
      if (bounds) outcome.targetBounds = toProtoRect(bounds);
      if (tree) {
        const text = truncateSnapshot(tree.text, MAX_AX_SNAPSHOT_BYTES);
        this.#axTruncated = tree.truncated || text !== tree.text;
        this.#result.axSnapshotText = text;
      }
      if (window) {
        this.#show('window_screenshot', window);
        const app = appId || action.app;
        this.#result.windowGeometry = toProtoWindowGeometry(app, window.targetWindow);
      }
      return reached;
    } catch (error) {
      if (!(error instanceof ComputerDriverError)) return refuse(String(error));
      const { code, reason, message, blockedHost = '', appId = '' } = error;
      Object.assign(outcome, failure(message, (this.#script && reason) || code));
      outcome.blockedHost = truncateUtf8(blockedHost, MAX_HOST_BYTES);
      outcome.resolvedBundleId = truncateUtf8(appId, MAX_APP_ID_BYTES);
      if (this.#isInput(action) && this.#calls.isHeldByOther(error)) {
        Object.assign(outcome, failure(ERR_TEXT.TARGET_CHANGED_LOCKED));
      }
      return {};
    }
  }

  /** The tree after the actions, also after a failed one: the model has to recover in it. */
  async #readTree(): Promise<void> {
    const { driver } = this.#actuator;
    const { lastApp: appId, confined } = this.#calls;
    if (!this.#request.axSnapshotAfter || !appId || !supportsBackground(driver)) return;
    if (!(await this.#mayRead())) return;
    try {
      const { text } = await driver.axSnapshot({ appId, includeMenubar: false, ...confined });
      this.#result.axSnapshotText = truncateSnapshot(text, MAX_AX_SNAPSHOT_BYTES);
    } catch (error) {
      const isMiss = error instanceof ComputerDriverError && error.code === 'ACTION_FAILED';
      if (!isMiss || !this.#result.ok) return this.#readFailed('accessibility snapshot', error);
      // The actions may have closed the window. On one line: each line is read as an element.
      const reason = error.message.replace(/^ACTION_FAILED:\s*/, '').replace(/[\r\n]+/g, ' ');
      const note = `(no accessibility snapshot after the actions: ${reason})`;
      this.#result.axSnapshotText = truncateUtf8(note, MAX_AX_SNAPSHOT_BYTES);
    }
  }

  async #readDisplay({ mainDisplay }: SurfaceDescription): Promise<void> {
    if (!this.#capture || this.#result.windowGeometry || !(await this.#mayRead())) return;
    const { maxLongEdgePx, confined } = this.#calls;
    let ok = false;
    try {
      const capture = await this.#actuator.driver.capture({ maxLongEdgePx, ...confined });
      this.#showDisplay(capture, mainDisplay);
      ok = true;
    } catch (error) {
      this.#readFailed('screenshot', error);
      this.#blind ||= error instanceof ComputerDriverError && ENDS_READING.has(error.code);
    }
    for (let i = 0; i < this.#screenshots; i++) {
      this.#tell({ kind: 'screenshot', mode: 'foreground', ok });
    }
  }

  async #readFocused(): Promise<void> {
    const { focusedAppName, focusedBundleId } = this.#result;
    if (!this.#foreground || this.#blind || this.#fence || focusedAppName || focusedBundleId)
      return;
    const { signal } = this.#run.context;
    // Without an answer the result just doesn't name the app.
    const focused = await this.#actuator.driver.focused({ signal }).catch(() => undefined);
    this.#showFocused(focused);
  }

  /** The user's word wins over whatever the surface said, and covers what was seen just before. */
  #heedFence(): void {
    const fence = this.#fence;
    const result = this.#result;
    if (fence) {
      const fenced = failure(fence);
      if (result.errorCode !== fenced.errorCode) Object.assign(result, fenced);
    }
    if (!fence && result.errorCode !== 'USER_TAKEOVER') return;
    this.#dropFrame();
    result.axSnapshotText = '';
    setFocused(result, { appName: '', appId: '', pid: 0, windowTitle: '' });
  }

  get #fence(): string | undefined {
    return this.#actuator.fenceOf(this.#run);
  }

  #fail(error: string, errorCode?: string): void {
    Object.assign(this.#result, failure(error, errorCode));
  }

  #readFailed(what: string, error: unknown): void {
    const isDriverError = error instanceof ComputerDriverError;
    if (isDriverError && error.code === 'USER_TAKEOVER') {
      this.#blind = true;
      this.#fail(ERR_TEXT.USER_TAKEOVER);
    } else if (this.#result.ok) {
      if (isDriverError) this.#fail(error.message, error.code);
      else this.#fail(`ACTION_FAILED: ${what} failed: ${error}`);
    }
  }

  #wait(ms: number, maxMs: number): Promise<void> {
    return this.#actuator.interruptibleWait(Math.min(ms, maxMs), this.#run, this.#script?.ended);
  }

  /** Lets the effect of the actions show, once, and tells whether the desktop may still be read. */
  async #mayRead(): Promise<boolean> {
    if (this.#blind || this.#fence) return false;
    if (this.#unsettled) await this.#wait(this.#request.settleMs, MAX_SETTLE_MS);
    this.#unsettled = false;
    return !this.#fence;
  }

  #show(name: string, { png, widthPx, heightPx, browserPages }: SurfaceImage): void {
    this.#frame = { name, mimeType: 'image/png', data: png, widthPx, heightPx };
    this.#result.screenshotWidthPx = widthPx;
    this.#result.screenshotHeightPx = heightPx;
    this.#result.browserPages = toProtoBrowserPages(browserPages);
  }

  #showDisplay(capture: SurfaceCapture, mainDisplay: SurfaceDisplay): void {
    const { display = mainDisplay, focused, windowOffDisplay } = capture;
    this.#show('screenshot', capture);
    this.#result.geometry = toProtoGeometry(display);
    this.#showFocused(focused);
    if (windowOffDisplay && this.#result.ok) {
      this.#fail(truncateUtf8(windowOffDisplay, MAX_OFF_DISPLAY_BYTES), 'WINDOW_OFF_DISPLAY');
    }
  }

  #showFocused(focused: SurfaceFocusedApp | undefined): void {
    if (!focused) return;
    setFocused(this.#result, focused);
    this.#actuator.setAppName(focused.appName || focused.appId);
  }

  #dropFrame(): void {
    this.#frame = undefined;
    this.#result.screenshotWidthPx = 0;
    this.#result.screenshotHeightPx = 0;
    this.#result.windowGeometry = undefined;
    this.#result.browserPages = [];
  }

  /** To the host, unless the user has cut the run off. */
  #tell(event: ActivityEvent): void {
    if (this.#fence || this.#result.errorCode === 'USER_TAKEOVER') return;
    this.#actuator.activity(this.#run, event);
  }

  #tellAction(action: ComputerAction, outcome: ComputerActionResult, reached: Reached): void {
    const { type, visualHint, scrollDx: dx, scrollDy: dy } = action;
    const isForeground =
      type === WAIT
        ? this.#actuator.agents.foreground.has(this.#run.actor.id)
        : this.#isInput(action);
    const event: ActivityEvent = {
      kind: this.#script?.clickRef ? 'click_ref' : actionKind(action),
      mode: isForeground ? 'foreground' : 'background',
      ok: outcome.ok,
    };
    const { bounds, windowBounds } = reached;
    const appId = outcome.resolvedBundleId;
    if (appId) event.appId = appId;
    Object.assign(
      event,
      hintedPlacement(visualHint, windowBounds, bounds) ?? (bounds && { bounds }),
    );
    if (isPointerAction(action)) {
      event.point =
        type === DRAG
          ? { x: action.toXPoints, y: action.toYPoints }
          : { x: action.xPoints, y: action.yPoints };
    }
    if (type === SCROLL || type === AX_SCROLL) event.scroll = { dx, dy };
    this.#tell(event);
  }
}
