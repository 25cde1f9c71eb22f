import { create } from '@bufbuild/protobuf';
import type { BlobInit } from '../actuator/contract.ts';
import {
  type ComputerAction,
  type ComputerActionResult,
  ComputerActionResultSchema,
  ComputerActionType,
  type ComputerRequest,
  type ComputerResult,
} from '../actuator/proto/gen/computer_payload_pb.js';
import { unexpected } from '../util/unexpected.ts';
import { truncateUtf8 } from '../util/utf8.ts';
import { activityOf } from './actionActivity.ts';
import { ActionCalls, type Reached } from './actionCalls.ts';
import type { ComputerActuator, ComputerRun } from './actuator.ts';
import type { Advertisement } from './advertisement.ts';
import type { ActivityEvent } from './agents.ts';
import { BatchResult } from './batchResult.ts';
import {
  ComputerDriverError,
  type SurfaceDescription,
  type SurfaceFocusedApp,
  supportsBackground,
} from './driver/contract.ts';
import { codeOf, confinementOutdated, ERR_TEXT, failure, SCRIPT_ENDED } from './errors.ts';
import {
  MAX_ACTIONS,
  MAX_APP_ID_BYTES,
  MAX_AX_SNAPSHOT_BYTES,
  MAX_HOST_BYTES,
  MAX_SETTLE_MS,
  MAX_TEXT_RUNES,
  MAX_WAIT_MS,
} from './limits.ts';
import {
  driverCallFor,
  geometryChanged,
  isForegroundAction,
  isForegroundBatch,
  requiredConfinement,
} from './operations.ts';
import { toProtoRect } from './wire.ts';

const { SCREENSHOT, WAIT, TYPE } = ComputerActionType;

/** Codes of failures after which the desktop isn't read any more. */
const ENDS_READING = new Set(['PERMISSION_MISSING', 'SCREEN_LOCKED', 'USER_TAKEOVER']);

export interface BatchOutput {
  result: ComputerResult;
  /** The final screenshot. */
  blob?: BlobInit;
  /** Screenshots that a script took. */
  extraBlobs?: BlobInit[];
  /** The accessibility tree that the last action read isn't complete. */
  axTruncated?: boolean;
}

/** Given if the batch is one call of a script, which looks at the desktop by its own calls. */
export interface ScriptCallContext {
  /** Read shortly before the call. */
  description: SurfaceDescription;
  /** The element is clicked with the pointer, not pressed through accessibility. */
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
  readonly #result = new BatchResult();
  /** The batch works with the user's screen. Otherwise it never captures the display. */
  readonly #foreground: boolean;
  /** The batch ends with a screenshot of the display. */
  #capture: boolean;
  #screenshots = 0;
  /** An action was performed whose effect may take a moment to show. */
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
    const result = this.#result;
    const refusal = this.#refusal();
    if (refusal) {
      result.fail(refusal);
      return { result: result.message };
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
    if (!this.#script) this.#tell({ kind: 'done', mode, ok: result.message.ok });
    return { result: result.message, blob: result.frame, axTruncated: result.isTreeCut };
  }

  /** Why the batch may not begin, if so. */
  #refusal(): string | undefined {
    if (this.#script?.ended()) return SCRIPT_ENDED;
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
    const level = this.#advertisement.confinementLevel(description);
    const need = requiredConfinement(this.#request);
    if (level < need) {
      this.#blind = true;
      // No input before the language server knows of the new level.
      void this.#advertisement.refreshHello();
      this.#result.fail(confinementOutdated(level, need, 'this request requires'));
      return false;
    }
    if (!this.#fence) this.#actuator.followMode(this.#request, this.#run);
    if (this.#foreground && geometryChanged(this.#request, description.mainDisplay)) {
      this.#capture = true;
      this.#result.fail(ERR_TEXT.GEOMETRY_CHANGED);
      return false;
    }
    return true;
  }

  async #runActions(): Promise<void> {
    for (const [index, action] of this.#request.actions.entries()) {
      if (this.#fence) return;
      if (this.#script?.ended()) return this.#result.fail(SCRIPT_ENDED);
      const outcome = create(ComputerActionResultSchema, { index, ok: true });
      await this.#runAction(action, outcome);
      this.#result.add(outcome);
      this.#blind = ENDS_READING.has(outcome.errorCode);
      if (!outcome.ok) return;
    }
  }

  async #runAction(action: ComputerAction, outcome: ComputerActionResult): Promise<void> {
    // What happens on the display may change the window that was captured.
    if (isForegroundAction(action) && this.#result.showsWindow) this.#result.dropFrame();
    if (action.type === SCREENSHOT) {
      this.#capture = true;
      this.#screenshots++;
      return;
    }
    let reached: Reached = {};
    let isForeground = this.#isInput(action);
    if (action.type === WAIT) {
      await this.#wait(action.waitMs, MAX_WAIT_MS);
      this.#capture = this.#foreground && !this.#script;
      isForeground = this.#actuator.agents.foreground.has(this.#run.actor.id);
    } else {
      reached = await this.#callDriver(action, outcome);
    }
    if (outcome.errorCode === 'USER_TAKEOVER') return;
    const mode = isForeground ? 'foreground' : 'background';
    const activity = activityOf(action, outcome, reached, mode);
    this.#tell(this.#script?.clickRef ? { ...activity, kind: 'click_ref' } : activity);
  }

  /** Whether the action uses the user's pointer or keyboard, which a screenshot doesn't. */
  #isInput(action: ComputerAction): boolean {
    if (this.#script?.clickRef) return true;
    return isForegroundAction(action) && action.type !== SCREENSHOT;
  }

  async #callDriver(action: ComputerAction, outcome: ComputerActionResult): Promise<Reached> {
    const refuse = (text: string) => {
      Object.assign(outcome, failure(`ACTION_FAILED: ${text}`));
      return {};
    };
    const runes = action.type === TYPE ? [...action.text].length : 0;
    if (runes > MAX_TEXT_RUNES) {
      return refuse(`text has ${runes} characters (max ${MAX_TEXT_RUNES})`);
    }
    const call = driverCallFor(action);
    if (!call) return refuse(`unsupported action type ${action.type}`);
    this.#unsettled = true;
    try {
      const reached = await this.#calls.perform(call, this.#script?.clickRef);
      const { appId = '', tree, window } = reached;
      outcome.resolvedBundleId = truncateUtf8(appId, MAX_APP_ID_BYTES);
      if (reached.bounds) outcome.targetBounds = toProtoRect(reached.bounds);
      if (tree) this.#result.showTree(tree);
      if (window) this.#result.showWindow(appId || action.app, window);
      return reached;
    } catch (error) {
      if (!(error instanceof ComputerDriverError)) {
        unexpected(error);
        return refuse(String(error));
      }
      const { code, reason, message, blockedHost = '', appId = '' } = error;
      const isHeld = this.#isInput(action) && this.#calls.isHeldByOther(error);
      Object.assign(
        outcome,
        isHeld
          ? failure(ERR_TEXT.TARGET_CHANGED_LOCKED)
          : failure(message, (this.#script && reason) || code),
      );
      outcome.blockedHost = truncateUtf8(blockedHost, MAX_HOST_BYTES);
      outcome.resolvedBundleId = truncateUtf8(appId, MAX_APP_ID_BYTES);
      return {};
    }
  }

  /** Reads the accessibility tree after the actions, also after a failed one: the model must recover. */
  async #readTree(): Promise<void> {
    const { driver } = this.#actuator;
    const { lastApp: appId, confinedOptions } = this.#calls;
    if (!this.#request.axSnapshotAfter || !appId || !supportsBackground(driver)) return;
    await this.#settle();
    if (!this.#mayRead) return;
    try {
      this.#result.showTree(
        await driver.axSnapshot({ appId, includeMenubar: false, ...confinedOptions }),
      );
    } catch (error) {
      const isMiss = error instanceof ComputerDriverError && error.code === 'ACTION_FAILED';
      const { message } = this.#result;
      if (!isMiss || !message.ok) return this.#readFailed('accessibility snapshot', error);
      // The actions may have closed the window. On one line: each line is read as an element.
      const reason = error.message.replace(/^ACTION_FAILED:\s*/, '').replace(/[\r\n]+/g, ' ');
      const note = `(no accessibility snapshot after the actions: ${reason})`;
      message.axSnapshotText = truncateUtf8(note, MAX_AX_SNAPSHOT_BYTES);
    }
  }

  async #readDisplay({ mainDisplay }: SurfaceDescription): Promise<void> {
    if (!this.#capture || this.#result.showsWindow) return;
    await this.#settle();
    if (!this.#mayRead) return;
    const { maxLongEdgePx, confinedOptions } = this.#calls;
    let ok = false;
    try {
      const capture = await this.#actuator.driver.capture({ maxLongEdgePx, ...confinedOptions });
      this.#result.showDisplay(capture, mainDisplay);
      this.#showFocused(capture.focused);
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
    if (!this.#foreground || this.#result.namesFocusedApp || !this.#mayRead) return;
    const { signal } = this.#run.context;
    // Without an answer the result just doesn't name the app.
    this.#showFocused(await this.#actuator.driver.focused({ signal }).catch(() => undefined));
  }

  #showFocused(focused: SurfaceFocusedApp | undefined): void {
    if (!focused) return;
    this.#result.showFocused(focused);
    this.#actuator.setAppName(focused.appName || focused.appId);
  }

  /** Lets the effect of the actions show, once. */
  async #settle(): Promise<void> {
    if (!this.#unsettled || !this.#mayRead) return;
    await this.#wait(this.#request.settleMs, MAX_SETTLE_MS);
    this.#unsettled = false;
  }

  /** To be asked right before each look at the desktop: every wait may bring a fence. */
  get #mayRead(): boolean {
    return !this.#blind && !this.#fence;
  }

  #readFailed(what: string, error: unknown): void {
    const isDriverError = error instanceof ComputerDriverError;
    if (!isDriverError) unexpected(error);
    if (isDriverError && error.code === 'USER_TAKEOVER') {
      this.#blind = true;
      this.#result.fail(ERR_TEXT.USER_TAKEOVER);
    } else if (this.#result.message.ok) {
      if (isDriverError) this.#result.fail(error.message, error.code);
      else this.#result.fail(`ACTION_FAILED: ${what} failed: ${error}`);
    }
  }

  /** A fence wins over the surface's own result, and hides what was read of the desktop. */
  #heedFence(): void {
    const fence = this.#fence;
    const { errorCode } = this.#result.message;
    if (fence && errorCode !== codeOf(fence)) this.#result.fail(fence);
    if (fence || errorCode === 'USER_TAKEOVER') this.#result.hideDesktop();
  }

  get #fence(): string | undefined {
    return this.#actuator.fenceOf(this.#run);
  }

  #wait(ms: number, maxMs: number): Promise<void> {
    return this.#actuator.interruptibleWait(Math.min(ms, maxMs), this.#run, this.#script?.ended);
  }

  /** Reports an activity to the host, unless the user has cut the run off. */
  #tell(event: ActivityEvent): void {
    if (this.#fence || this.#result.message.errorCode === 'USER_TAKEOVER') return;
    this.#actuator.activity(this.#run, event);
  }
}
