import { create, type MessageInitShape } from '@bufbuild/protobuf';
import { blobLimitViolation } from '../../actuator/limits.ts';
import { ActuatorLimitsSchema } from '../../actuator/proto/gen/actuator_pb.js';
import {
  type ComputerAction,
  ComputerActionSchema,
  ComputerActionType,
  type ComputerRequest,
  ComputerResultSchema,
} from '../../actuator/proto/gen/computer_payload_pb.js';
import { utf8Length } from '../../util/utf8.ts';
import { within } from '../../util/within.ts';
import type { ComputerActuator, ComputerRun } from '../actuator.ts';
import type { Advertisement } from '../advertisement.ts';
import { Batch, type BatchOutput } from '../batch.ts';
import { type SurfaceDescription, supportsBackground } from '../driver/contract.ts';
import { confinementOutdated, ERR_TEXT, failure, faultOf } from '../errors.ts';
import { BACKGROUND_CONFINEMENT_VERSION, clamp, MAX_SETTLE_MS } from '../limits.ts';
import { geometryChanged } from '../operations.ts';
import { MAX_SCRIPT_TIMEOUT_MS, type ScriptOutcome, type ScriptRunOptions } from './contract.ts';
import { SCRIPT_LIMITS, ScriptRpcMediator } from './mediator.ts';
import { attachScriptScreenshots, outcomeFields } from './result.ts';

const SCRIPT_TIMEOUT_MS = 30_000;
const MIN_SCRIPT_TIMEOUT_MS = 1000;
/** Part of the request's time that is kept free for the answer. */
const SCRIPT_END_RESERVE_MS = 12_000;
/** How often a running script's fence is checked, beside the checks at each change of state. */
const SCRIPT_FENCE_POLL_MS = 50;
/** How long a call may take to return after the script's end has cut it short. */
const SCRIPT_DRAIN_MS = 3000;
/** How long a description of the surface is reused for the script's calls. */
const SCRIPT_DESCRIBE_TTL_MS = 5000;
/** Time that must be left for an accessibility tree after the script. */
const SCRIPT_SNAPSHOT_MIN_MS = 6000;
/** Time that must be left for a screenshot after the script. */
const SCRIPT_FRAME_MIN_MS = 3000;
/** Time that a slow screenshot or tree must leave for the answer. */
const SCRIPT_ANSWER_MS = 1000;

/** Codes of failed scripts after which the desktop isn't shown. */
const SCRIPT_NO_FRAME = new Set([
  'USER_STOP',
  'USER_TAKEOVER',
  'AGENT_PAUSED',
  'AGENT_STOPPED',
  'SCREEN_LOCKED',
  'URL_POLICY_BLOCKED',
  'URL_UNREADABLE',
  'TCC_REVOKED',
]);

/** Fields of a result that describe its screenshot. */
const FRAME_FIELDS = [
  'screenshotWidthPx',
  'screenshotHeightPx',
  'geometry',
  'windowGeometry',
  'browserPages',
  'focusedAppName',
  'focusedBundleId',
  'focusedPid',
  'focusedWindowTitle',
] as const;

const { SCREENSHOT, WAIT, AX_SNAPSHOT, WINDOW_SCREENSHOT, BIND_APP } = ComputerActionType;
/** Actions that leave the screen as it is. */
const CHANGES_NOTHING = new Set([SCREENSHOT, WAIT, AX_SNAPSHOT, WINDOW_SCREENSHOT, BIND_APP]);

/** How the host runs agents' scripts. */
export interface ScriptModeRunner {
  /** Whether scripts can run now. Default: always. */
  available?: () => boolean;
  run: (source: string, options: ScriptRunOptions) => Promise<ScriptOutcome>;
}

export interface ScriptModeOptions {
  script?: ScriptModeRunner;
  scriptTimeoutMs?: number;
}

/** Runs the script of one request. Each of its calls is a batch of its own, with all its checks. */
export class ScriptExecution {
  readonly #actuator: ComputerActuator;
  readonly #advertisement: Advertisement;
  readonly #options: ScriptModeOptions;
  readonly #request: ComputerRequest;
  readonly #run: ComputerRun;
  readonly #mediator: ScriptRpcMediator;
  /** The script is over: no further call of it may start. */
  #ended = false;
  #description: SurfaceDescription | undefined;
  #describedAt = 0;
  /** The display that the script saw last, to which its points refer. */
  #expected: Pick<
    ComputerRequest,
    'expectedDisplayId' | 'expectedWidthPoints' | 'expectedHeightPoints'
  >;
  #lastApp = '';
  /** The script has sent input since it last looked at the desktop. */
  #unsettled = false;

  constructor(
    actuator: ComputerActuator,
    advertisement: Advertisement,
    options: ScriptModeOptions,
    request: ComputerRequest,
    run: ComputerRun,
  ) {
    this.#actuator = actuator;
    this.#advertisement = advertisement;
    this.#options = options;
    this.#request = request;
    this.#run = run;
    this.#expected = request;
    const { driver, now, sleep } = actuator;
    this.#mediator = new ScriptRpcMediator({
      allowedAppIds: request.allowedBundleIds,
      foreground: request.foreground,
      ...(supportsBackground(driver) && { resolveApp: driver.resolveApp?.bind(driver) }),
      exec: (action, { clickRef }) => this.#scriptCall(action, clickRef),
      now,
      sleep,
    });
  }

  /** Fails only when the surface can't be described. */
  async run(): Promise<BatchOutput> {
    const actuator = this.#actuator;
    const request = this.#request;
    const run = this.#run;
    const refusal = actuator.admit(request, run) ?? (await this.#refusal());
    if (refusal) return { result: create(ComputerResultSchema, failure(refusal)) };
    actuator.followMode(request, run);
    const outcome = await this.#runScript();
    this.#ended = true;
    this.#mediator.close();
    const isIdle = await this.#drain();

    const ledger = {
      completedOps: this.#mediator.completedOps(),
      totalCompletedOps: this.#mediator.totalOps(),
    };
    const result = create(ComputerResultSchema, { ...ledger, ...outcomeFields(outcome) });
    const output: BatchOutput = { result };
    if (isIdle && !SCRIPT_NO_FRAME.has(result.errorCode) && !actuator.fenceOf(run)) {
      await this.#showEnd(output);
    }
    const fence = actuator.fenceOf(run);
    if (!fence || fence === ERR_TEXT.ABANDONED) {
      const mode = request.foreground ? 'foreground' : 'background';
      actuator.activity(run, { kind: 'done', mode, ok: !fence && result.ok });
    }
    // A fence wins over the script's own outcome, and hides what was read of the desktop since.
    return fence
      ? { result: create(ComputerResultSchema, { ...ledger, ...failure(fence) }) }
      : output;
  }

  async #refusal(): Promise<string | undefined> {
    const { script, actions, foreground } = this.#request;
    const actuator = this.#actuator;
    const run = this.#run;
    if (!this.#advertisement.scriptAvailable()) {
      return 'ACTION_FAILED: this VMR Hub does not run desktop scripts (supports_script is false)';
    }
    if (actions.length > 0) return 'ACTION_FAILED: a script request must not also carry actions';
    const bytes = utf8Length(script);
    const { maxSourceBytes } = SCRIPT_LIMITS;
    if (bytes > maxSourceBytes) {
      return `ACTION_FAILED: the script is ${bytes} bytes (max ${maxSourceBytes})`;
    }
    const description = await this.#describe();
    const level = this.#advertisement.confinementLevel(description);
    if (level < BACKGROUND_CONFINEMENT_VERSION) {
      void this.#advertisement.refreshHello();
      return confinementOutdated(level, BACKGROUND_CONFINEMENT_VERSION, 'scripts require');
    }
    if (foreground && geometryChanged(this.#request, description.mainDisplay)) {
      return ERR_TEXT.GEOMETRY_CHANGED;
    }
    // For the whole script: no other agent's input may come between two of its calls.
    if (foreground && actuator.isMultiAgent && !actuator.claimPointer(run))
      return ERR_TEXT.POINTER_BUSY;
    return actuator.fenceOf(run);
  }

  get #timeLeftMs(): number {
    const { deadlineMs } = this.#run;
    return deadlineMs ? deadlineMs - this.#actuator.now() : Number.POSITIVE_INFINITY;
  }

  async #runScript(): Promise<ScriptOutcome> {
    const actuator = this.#actuator;
    const run = this.#run;
    const { script: runner, scriptTimeoutMs = SCRIPT_TIMEOUT_MS } = this.#options;
    const failed = (text: string) => ({ ok: false, ...faultOf(text), killed: false }) as const;
    const budget = clamp(scriptTimeoutMs, MIN_SCRIPT_TIMEOUT_MS, MAX_SCRIPT_TIMEOUT_MS);
    const timeoutMs = Math.min(budget, this.#timeLeftMs - SCRIPT_END_RESERVE_MS);
    if (!runner || timeoutMs < MIN_SCRIPT_TIMEOUT_MS) {
      return failed(
        'SCRIPT_TIMEOUT: too little time was left before the request deadline to run the script; nothing ran',
      );
    }
    const stop = new AbortController();
    run.script = stop;
    const poll = setInterval(() => actuator.fenceOf(run) && stop.abort(), SCRIPT_FENCE_POLL_MS);
    try {
      return await runner.run(this.#request.script, {
        timeoutMs,
        signal: stop.signal,
        onRpc: (method, params) =>
          actuator.fenceOf(run)
            ? { kill: faultOf(ERR_TEXT.USER_STOP) }
            : this.#mediator.onRpc(method, params),
      });
    } catch (error) {
      return failed(`ACTION_FAILED: the script runner failed: ${error}`);
    } finally {
      clearInterval(poll);
      run.script = undefined;
    }
  }

  /** Waits for the call that the script's end cut short, if any. Returns whether the call has returned. */
  async #drain(): Promise<boolean> {
    const actuator = this.#actuator;
    const run = this.#run;
    const { id } = run.actor;
    if (!this.#mediator.busy()) return true;
    const isFenced = () => actuator.fenceOf(run) !== undefined;
    const mustLift = !isFenced();
    if (mustLift) actuator.abortAgent(id);
    await within(SCRIPT_DRAIN_MS, this.#mediator.idle());
    if (this.#mediator.busy()) {
      this.#mediator.abandonInflight();
      const text = `did not return within ${SCRIPT_DRAIN_MS} ms of the script's end`;
      actuator.log(`a script call ${text}`);
      return false;
    }
    if (!mustLift || isFenced()) return true;
    try {
      await actuator.clearAgent(id);
      return true;
    } catch (error) {
      actuator.log(`the fence after a script stays up: ${error}`);
      return false;
    }
  }

  async #describe(): Promise<SurfaceDescription> {
    const { driver, now } = this.#actuator;
    if (!this.#description || now() - this.#describedAt > SCRIPT_DESCRIBE_TTL_MS) {
      this.#description = await driver.describe({ signal: this.#run.context.signal });
      this.#describedAt = now();
    }
    return this.#description;
  }

  async #scriptCall(action: ComputerAction, clickRef: boolean): Promise<BatchOutput> {
    const { type } = action;
    const isShot = type === SCREENSHOT || type === WINDOW_SCREENSHOT;
    if (isShot && this.#unsettled) await this.#settle();
    const output = await this.#call(action, clickRef);
    const { ok, completedActions, results } = output.result;
    if (isShot) this.#unsettled = false;
    else if (completedActions > 0 && !CHANGES_NOTHING.has(type)) this.#unsettled = true;
    if (ok) this.#lastApp = results[0]?.resolvedBundleId || this.#lastApp;
    return output;
  }

  /** Runs one action as a batch, on the display that the script saw last. */
  async #call(action: ComputerAction, clickRef = false): Promise<BatchOutput> {
    const description = await this.#describe();
    const request: ComputerRequest = {
      ...this.#request,
      ...this.#expected,
      script: '',
      actions: [action],
      captureAfter: false,
      axSnapshotAfter: false,
      settleMs: 0,
    };
    const context = { description, clickRef, ended: () => this.#ended };
    const batch = new Batch(this.#actuator, this.#advertisement, request, this.#run, context);
    const output = await batch.run();
    const { ok, geometry } = output.result;
    if (ok && geometry) {
      this.#expected = {
        expectedDisplayId: geometry.displayId,
        expectedWidthPoints: geometry.widthPoints,
        expectedHeightPoints: geometry.heightPoints,
      };
      this.#description = undefined;
    }
    return output;
  }

  get #settleMs(): number {
    return Math.min(this.#request.settleMs, MAX_SETTLE_MS);
  }

  #settle(): Promise<void> {
    return this.#actuator.interruptibleWait(this.#settleMs, this.#run, () => this.#ended);
  }

  /** Adds what the request wants to see of the end, and the script's own screenshots. */
  async #showEnd(output: BatchOutput): Promise<void> {
    const { captureAfter, axSnapshotAfter, foreground } = this.#request;
    const { limits = create(ActuatorLimitsSchema) } = this.#actuator;
    // The calls from here on are the host's own.
    this.#ended = false;
    const hasTimeToSettle = this.#timeLeftMs - this.#settleMs >= SCRIPT_SNAPSHOT_MIN_MS;
    if ((captureAfter || axSnapshotAfter) && this.#unsettled && hasTimeToSettle) {
      await this.#settle();
    }
    const app = supportsBackground(this.#actuator.driver) ? this.#lastApp : '';
    if (captureAfter && (foreground || app) && this.#timeLeftMs >= SCRIPT_FRAME_MIN_MS) {
      const type = foreground ? SCREENSHOT : WINDOW_SCREENSHOT;
      const frame = await this.#look({ type, app: foreground ? '' : app });
      // A screenshot that the server refuses would cost the whole answer.
      if (frame?.blob && !blobLimitViolation(frame.blob, limits)) {
        output.blob = frame.blob;
        const { result } = frame;
        const fields = FRAME_FIELDS.map((field) => [field, result[field]]);
        Object.assign(output.result, Object.fromEntries(fields));
      }
    }
    if (axSnapshotAfter && app && this.#timeLeftMs >= SCRIPT_SNAPSHOT_MIN_MS) {
      const tree = await this.#look({ type: AX_SNAPSHOT, app });
      if (tree) output.result.axSnapshotText = tree.result.axSnapshotText;
    }
    const { screenshots } = this.#mediator;
    attachScriptScreenshots(output, screenshots, limits);
  }

  /** Returns nothing if the desktop can't be read: the script's outcome stands all the same. */
  async #look(
    action: MessageInitShape<typeof ComputerActionSchema>,
  ): Promise<BatchOutput | undefined> {
    try {
      const timeMs = Math.min(this.#timeLeftMs - SCRIPT_ANSWER_MS, MAX_SCRIPT_TIMEOUT_MS);
      const output = await within(timeMs, this.#call(create(ComputerActionSchema, action)));
      return output?.result.ok ? output : undefined;
    } catch {
      return undefined;
    }
  }
}
