import { create, type MessageInitShape } from '@bufbuild/protobuf';
import type { BlobInit } from '../../actuator/contract.ts';
import {
  type ComputerAction,
  ComputerActionSchema,
  type ComputerCompletedOpSchema,
} from '../../actuator/proto/gen/computer_payload_pb.js';
import { truncateUtf8 } from '../../util/utf8.ts';
import type { BatchOutput } from '../batch.ts';
import { codeOf, faultOf, SCRIPT_ENDED } from '../errors.ts';
import { AX_SNAPSHOT_TRUNCATED_NOTICE } from '../wire.ts';
import type { ScriptRpcAnswer } from './contract.ts';
import { InvalidArgument, SCRIPT_METHODS, type ScriptCall } from './methods.ts';

export const SCRIPT_LIMITS = {
  maxSourceBytes: 65_536,
  maxOps: 64,
  maxScreenshots: 16,
  maxConsecutiveErrors: 8,
  ledgerSize: 24,
  maxValueBytes: 262_144,
  maxTargetBytes: 128,
  /** Between the starts of two input calls. */
  minInputGapMs: 30,
} as const;
const MAX_OP_APP_BYTES = 255;

/** Codes of failures that a script may catch and work around. */
const CATCHABLE_CODES = new Set([
  'STALE_REF',
  'ELEMENT_NOT_FOUND',
  'AX_ACTION_FAILED',
  'ACTION_NOT_SUPPORTED',
  'SELECTION_UNCHANGED',
  'NO_WINDOW',
  'WINDOW_MINIMIZED_OR_CLOSED',
  'WINDOW_OFF_DISPLAY',
  'INVALID_ARGUMENT',
  'APP_LOOKUP_FAILED',
]);

export interface ScriptMediatorOptions {
  allowedAppIds: readonly string[];
  /** The request said that it takes the user's screen, pointer and keyboard. */
  foreground: boolean;
  /** Looks up the id of an app. Fails if the surface can't tell. */
  resolveApp?: (app: string) => Promise<string | undefined>;
  /** Runs one action as a batch of its own. */
  exec: (action: ComputerAction, meta: { clickRef: boolean }) => Promise<BatchOutput>;
  now: () => number;
  sleep: (ms: number) => Promise<void>;
}

export interface ScriptScreenshot {
  name: string;
  blob: BlobInit;
  appId: string;
}

/** A call of the script, as the ledger will list it. */
interface Op {
  method: string;
  app: string;
  target: string;
  entered: boolean;
}

type LedgerEntry = Omit<MessageInitShape<typeof ComputerCompletedOpSchema>, '$typeName'>;

/**
 * Stands between one script and the desktop: lets through what its request declared, within
 * budgets, and tells misses, which the script may catch, from all that ends it.
 */
export class ScriptRpcMediator {
  readonly screenshots: ScriptScreenshot[] = [];
  readonly #options: ScriptMediatorOptions;
  readonly #allowed: Set<string>;
  /** Ids of apps by the names that the script used, in lower case. */
  readonly #resolved = new Map<string, string>();
  readonly #ledger: LedgerEntry[] = [];
  readonly #inFlight = new Map<Op, Promise<unknown>>();
  #entries = 0;
  #ops = 0;
  #consecutiveErrors = 0;
  #lastInputMs = Number.NEGATIVE_INFINITY;
  #closed = false;

  constructor(options: ScriptMediatorOptions) {
    this.#options = options;
    this.#allowed = new Set(options.allowedAppIds.map((id) => id.toLowerCase()));
  }

  async onRpc(method: string, params: Record<string, unknown>): Promise<ScriptRpcAnswer> {
    if (this.#closed) return kill(SCRIPT_ENDED);
    const op: Op = { method, app: '', target: '', entered: false };
    const answer = this.#handle(op, params);
    this.#inFlight.set(op, answer);
    try {
      return await answer;
    } finally {
      this.#inFlight.delete(op);
    }
  }

  completedOps(): LedgerEntry[] {
    return [...this.#ledger];
  }

  totalOps(): number {
    return this.#entries;
  }

  /** To be called once the script is over: refuses all further calls. */
  close(): void {
    this.#closed = true;
  }

  busy(): boolean {
    return this.#inFlight.size > 0;
  }

  async idle(): Promise<void> {
    await Promise.all(this.#inFlight.values());
  }

  /** Lists calls that didn't return in time as interrupted. */
  abandonInflight(): void {
    for (const op of this.#inFlight.keys()) this.#enter(op, 'INTERRUPTED');
  }

  async #handle(op: Op, params: Record<string, unknown>): Promise<ScriptRpcAnswer> {
    const method = SCRIPT_METHODS.get(op.method);
    if (!method) return kill('PROTOCOL_VIOLATION: unknown script call');
    const { maxOps, maxScreenshots } = SCRIPT_LIMITS;
    if (++this.#ops > maxOps) {
      return kill(`OP_BUDGET_EXCEEDED: a script may make at most ${maxOps} calls`);
    }
    if (method.foreground && !this.#options.foreground) {
      const text = `${op.method} needs foreground: true on the desktop call`;
      return this.#fail(op, `FOREGROUND_NOT_DECLARED: ${text}`);
    }
    let call: ScriptCall;
    try {
      call = method.call(params);
    } catch (error) {
      if (!(error instanceof InvalidArgument)) throw error;
      return this.#fail(op, `INVALID_ARGUMENT: ${op.method}: ${error.message}`);
    }
    const action = create(ComputerActionSchema, call.action);
    op.target = call.target;
    op.app = action.app;
    const refusal = await this.#admitApp(action);
    op.app = action.app;
    if (refusal) return this.#fail(op, refusal);
    if (takesScreenshot(op) && this.screenshots.length >= maxScreenshots) {
      const text = `a script may take at most ${maxScreenshots} screenshots`;
      return this.#fail(op, `SCREENSHOT_BUDGET_EXCEEDED: ${text}`);
    }
    if (method.input) await this.#keepInputGap();
    if (this.#closed) return this.#interrupted(op);
    return this.#exec(op, action, call);
  }

  /** Puts the app that was checked in the place of its name, so that no other one is reached. */
  async #admitApp(action: ComputerAction): Promise<string | undefined> {
    const { app } = action;
    const isAllowed = (id: string) => this.#allowed.has(id.toLowerCase());
    if (!app || isAllowed(app)) return undefined;
    const name = truncateUtf8(app, MAX_OP_APP_BYTES);
    const key = app.toLowerCase();
    let id = this.#resolved.get(key);
    try {
      id ??= await this.#options.resolveApp?.(app);
    } catch {
      return `APP_LOOKUP_FAILED: could not look up the app ${name} right now; retry, or name it by bundle id`;
    }
    if (id) this.#resolved.set(key, id);
    if (!id || !isAllowed(id)) {
      return `APP_NEEDS_PERMISSION: ${name} is not one of this call's apps; pass it in apps on the next desktop call`;
    }
    action.app = id;
    return undefined;
  }

  async #keepInputGap(): Promise<void> {
    const { now, sleep } = this.#options;
    const { minInputGapMs } = SCRIPT_LIMITS;
    const wait = this.#lastInputMs + minInputGapMs - now();
    // The clock may have been set back.
    if (wait > 0) await sleep(Math.min(wait, minInputGapMs));
    this.#lastInputMs = now();
  }

  async #exec(op: Op, action: ComputerAction, call: ScriptCall): Promise<ScriptRpcAnswer> {
    let output: BatchOutput;
    try {
      output = await this.#options.exec(action, { clickRef: op.method === 'clickRef' });
    } catch (error) {
      return this.#fail(op, `ACTION_FAILED: ${op.method} failed: ${error}`);
    }
    const { result } = output;
    const [outcome] = result.results;
    op.app = outcome?.resolvedBundleId || op.app;
    const failed = outcome?.ok === false ? outcome : result;
    if (!failed.ok) {
      const raw = failed.errorCode || 'ACTION_FAILED';
      const text = failed.error || raw;
      return this.#fail(op, text, scriptCode(op.method, raw, text));
    }
    this.#enter(op, 'ok');
    if (this.#closed) return kill(SCRIPT_ENDED);
    if (op.method === 'axSnapshot') this.#consecutiveErrors = 0;
    return { result: this.#resultOf(op, output, call) };
  }

  /** What the script sees; never an image. */
  #resultOf(op: Op, output: BatchOutput, { name }: ScriptCall): Record<string, unknown> {
    const { result, blob, axTruncated = false } = output;
    const appId = op.app;
    if (op.method === 'axSnapshot') {
      const text = result.axSnapshotText;
      const truncated = axTruncated || text.endsWith(AX_SNAPSHOT_TRUNCATED_NOTICE);
      return { text, appId, truncated };
    }
    if (takesScreenshot(op)) {
      if (!blob) return { appId };
      const index = this.screenshots.length + 1;
      const shot = { name: name ?? `script_screenshot_${index}`, blob, appId };
      this.screenshots.push(shot);
      const { widthPx, heightPx } = blob;
      return { name: shot.name, index, widthPx, heightPx, appId };
    }
    const bounds = result.results[0]?.targetBounds;
    if (bounds) {
      const { xPoints: x, yPoints: y, widthPoints: width, heightPoints: height } = bounds;
      return { appId, bounds: { x, y, width, height } };
    }
    return appId ? { appId } : {};
  }

  #fail(op: Op, message: string, code = codeOf(message)): ScriptRpcAnswer {
    if (this.#closed) {
      // The fence by which the script's end cut the call short looks like a takeover by the user.
      this.#enter(op, code === 'USER_TAKEOVER' ? 'INTERRUPTED' : code);
      return kill(SCRIPT_ENDED);
    }
    this.#enter(op, code);
    if (!CATCHABLE_CODES.has(code)) return { kill: { code, message } };
    const { maxConsecutiveErrors: max } = SCRIPT_LIMITS;
    if (++this.#consecutiveErrors <= max) return { error: { code, message } };
    return kill(
      `TOO_MANY_CONSECUTIVE_ERRORS: more than ${max} failed calls in a row; take a new axSnapshot and retry`,
    );
  }

  #interrupted(op: Op): ScriptRpcAnswer {
    this.#enter(op, 'INTERRUPTED');
    return kill(SCRIPT_ENDED);
  }

  #enter(op: Op, status: string): void {
    if (op.entered) return;
    op.entered = true;
    this.#ledger.push({
      seq: ++this.#entries,
      method: op.method,
      app: truncateUtf8(op.app, MAX_OP_APP_BYTES),
      target: truncateUtf8(op.target, SCRIPT_LIMITS.maxTargetBytes),
      status,
    });
    if (this.#ledger.length > SCRIPT_LIMITS.ledgerSize) this.#ledger.shift();
  }
}

const kill = (message: string): ScriptRpcAnswer => ({ kill: faultOf(message) });

const takesScreenshot = ({ method }: Op) =>
  method === 'screenshot' || method === 'windowScreenshot';

const ELEMENT_METHODS = new Set(['axPress', 'axSetValue', 'axSelect', 'axScroll']);

const SCRIPT_CODES: ReadonlyMap<string, string> = new Map([
  ['APP_NOT_ALLOWED', 'APP_NEEDS_PERMISSION'],
  ['KEY_DENIED', 'SYSTEM_HOTKEY_DENIED'],
  ['URL_BLOCKED', 'URL_POLICY_BLOCKED'],
  ['URL_NEEDS_PERMISSION', 'URL_POLICY_BLOCKED'],
  ['PERMISSION_MISSING', 'TCC_REVOKED'],
]);

/** Codes for failures that only the surface's text tells apart. The first match counts. */
const FAILURE_TEXTS: readonly (readonly [RegExp, string])[] = [
  [/WINDOW_CONTROL:/, 'WINDOW_CONTROL'],
  [/password field|secure text field/i, 'SECURE_FIELD_REFUSED'],
  [/no window/i, 'NO_WINDOW'],
];

/** The code by which a script knows a failure. */
export function scriptCode(method: string, code: string, message: string): string {
  if (code !== 'ACTION_FAILED') return SCRIPT_CODES.get(code) ?? code;
  const known = FAILURE_TEXTS.find(([text]) => text.test(message));
  if (known) return known[1];
  if (!ELEMENT_METHODS.has(method)) return code;
  const isUnchanged = /ignored the selection|nothing changed/i.test(message);
  return isUnchanged ? 'SELECTION_UNCHANGED' : 'AX_ACTION_FAILED';
}
