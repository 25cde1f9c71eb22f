/*
 * Turns the untyped arguments of a script's call into an action, or throws an `InvalidArgument`.
 * The mediator looks a method up in the table, reads its flags, runs `call` and builds the message
 * to execute from the returned `action`. The entries lean on small helpers that each check one
 * kind of argument and return fields to spread into the action. Arguments that no entry reads are
 * dropped, so a script can't set further fields of an action. Nothing here keeps state or touches
 * the desktop.
 */
import type { MessageInitShape } from '@bufbuild/protobuf';
import {
  type ComputerActionSchema,
  ComputerActionType,
} from '../../actuator/proto/gen/computer_payload_pb.js';
import { MAX_SCROLL_LINES, MAX_TEXT_RUNES } from '../limits.ts';

const MAX_SLEEP_MS = 10_000;
const MAX_WINDOW_ID = 2 ** 32 - 1;
/**
 * Holds on both sides of zero, so negative and fractional coordinates pass.
 */
const MAX_POINTS = 100_000;
const MODIFIERS = ['cmd', 'shift', 'option', 'ctrl', 'fn'];

// The same patterns as in the language server.
const REF_RE = /^[\w.:-]{1,64}$/;
/**
 * Refuses control and invisible format characters. The `u` flag makes the limit count code points,
 * not UTF-16 units.
 */
const APP_RE = /^[^\p{Cc}\p{Cf}]{1,255}$/u;
/**
 * ASCII only, so 64 characters are also 64 bytes and the name fits into the result uncut.
 */
const NAME_RE = /^[\w .:-]{1,64}$/;
const KEYS_RE = /^[\w +,.;'`\-=/\\[\]]{1,64}$/;

type Params = Record<string, unknown>;
type Action = MessageInitShape<typeof ComputerActionSchema>;

/** What a script's call asks for. */
export interface ScriptCall {
  /**
   * Fields left out get the message's defaults. An action on an element thus has an empty `app`,
   * which the mediator lets through.
   */
  action: Action;
  /** What the call aimed at, for the ledger; never the text that it typed. */
  target: string;
  /** Names the screenshot. */
  name?: string;
}

/**
 * The mediator refuses an undeclared `foreground` method before it runs `call`, and spaces out
 * `input` methods after it.
 */
interface ScriptMethod {
  /** Uses the user's screen, pointer or keyboard. */
  foreground?: true;
  /** Posts input, which takes a moment to be processed. */
  input?: true;
  /** Checks the script's arguments. Throws an `InvalidArgument`. */
  call: (params: Params) => ScriptCall;
}

/** Thrown for a wrong argument of a script's call. The script gets the message. */
export class InvalidArgument extends Error {}

const Type = ComputerActionType;

/** All that a script can do. */
export const SCRIPT_METHODS: ReadonlyMap<string, ScriptMethod> = new Map(
  Object.entries<ScriptMethod>({
    bindApp: { call: (params) => onApp({ type: Type.BIND_APP }, params) },
    focusApp: { foreground: true, call: (params) => onApp({ type: Type.FOCUS_APP }, params) },
    axSnapshot: {
      call(params) {
        // Only a literal `true` counts; other values mean false instead of failing the call.
        const includeMenubar = params.includeMenubar === true;
        return onApp({ type: Type.AX_SNAPSHOT, includeMenubar, ...windowOf(params) }, params);
      },
    },
    axPress: { call: (params) => onElement({ type: Type.AX_PRESS }, params) },
    axSelect: { call: (params) => onElement({ type: Type.AX_SELECT }, params) },
    clickRef: {
      foreground: true,
      input: true,
      // The same action as `axPress`. The mediator tells them apart by the method's name, which it
      // passes on as `clickRef`.
      call: (params) => onElement({ type: Type.AX_PRESS }, params),
    },
    axSetValue: {
      call(params) {
        const text = stringOf(params, 'text');
        // Spreading counts code points, so an emoji of two UTF-16 units is one character. Unlike
        // in `typeText`, an empty text passes.
        if ([...text].length > MAX_TEXT_RUNES) {
          throw new InvalidArgument(`text has more than ${MAX_TEXT_RUNES} characters`);
        }
        const confirm = params.confirm === true;
        return onElement({ type: Type.AX_SET_VALUE, text, confirm }, params);
      },
    },
    axScroll: {
      call: (params) => onElement({ type: Type.AX_SCROLL, ...linesOf(params) }, params),
    },
    windowScreenshot: {
      call: (params) => ({
        ...onApp({ type: Type.WINDOW_SCREENSHOT, ...windowOf(params) }, params),
        ...nameOf(params),
      }),
    },
    screenshot: {
      foreground: true,
      // Has no `app` for the mediator to check, so besides the budgets it is the foreground flag
      // that decides.
      call: (params) => ({
        action: { type: Type.SCREENSHOT },
        target: 'display',
        ...nameOf(params),
      }),
    },
    click: pointer(Type.CLICK),
    doubleClick: pointer(Type.DOUBLE_CLICK),
    rightClick: pointer(Type.RIGHT_CLICK),
    move: {
      foreground: true,
      input: true,
      call: (params) => atPoint({ type: Type.MOVE }, params),
    },
    drag: {
      foreground: true,
      input: true,
      call(params) {
        // The start comes from `x` and `y`. From 10,20 to 30,40 the ledger's target reads
        // `10,20->30,40`.
        const start = atPoint({ type: Type.DRAG }, params);
        const toXPoints = pointOf(params, 'toX');
        const toYPoints = pointOf(params, 'toY');
        return {
          action: { ...start.action, toXPoints, toYPoints, modifiers: modifiersOf(params) },
          target: `${start.target}->${pointText(toXPoints, toYPoints)}`,
        };
      },
    },
    scroll: {
      foreground: true,
      input: true,
      call(params) {
        // Giving one coordinate makes both required: `{ x: 5 }` fails for the missing `y`. With
        // neither, the action carries no point.
        const hasPoint = params.x !== undefined || params.y !== undefined;
        const place = hasPoint ? atPoint({}, params).action : {};
        const modifiers = modifiersOf(params);
        const action = { type: Type.SCROLL, ...place, ...linesOf(params), modifiers };
        return { action, target: 'scroll' };
      },
    },
    typeText: {
      foreground: true,
      input: true,
      call(params) {
        const text = stringOf(params, 'text');
        const runes = [...text].length;
        if (runes < 1 || runes > MAX_TEXT_RUNES) {
          throw new InvalidArgument(`text must have 1..${MAX_TEXT_RUNES} characters`);
        }
        // The ledger gets only the length, such as `5 chars`.
        return { action: { type: Type.TYPE, text }, target: `${runes} chars` };
      },
    },
    keyCombo: {
      foreground: true,
      input: true,
      call(params) {
        const keys = stringOf(params, 'keys', KEYS_RE);
        return { action: { type: Type.KEY, keys }, target: keys };
      },
    },
    sleep: {
      call(params) {
        // Required, as there is no fallback. The wait runs as an action like the others and uses
        // up one of the script's calls.
        const waitMs = integerOf(params, 'ms', 0, MAX_SLEEP_MS);
        return { action: { type: Type.WAIT, waitMs }, target: `${waitMs}ms` };
      },
    },
  }),
);

function onApp(action: Action, params: Params): ScriptCall {
  // The script's own name for the app; the mediator may later replace it in the action by the id
  // it resolved.
  const app = stringOf(params, 'app', APP_RE);
  return { action: { ...action, app }, target: app };
}

function onElement(action: Action, params: Params): ScriptCall {
  const ref = stringOf(params, 'ref', REF_RE);
  return { action: { ...action, ref }, target: ref };
}

function atPoint(action: Action, params: Params): ScriptCall {
  const xPoints = pointOf(params, 'x');
  const yPoints = pointOf(params, 'y');
  const target = pointText(xPoints, yPoints);
  // `hasPoint` tells the point 0,0 from no point, since zero is also the default of the
  // coordinates. The action keeps fractions; only the target is rounded.
  return { action: { ...action, hasPoint: true, xPoints, yPoints }, target };
}

function pointer(type: ComputerActionType): ScriptMethod {
  const call = (params: Params) => {
    const { action, target } = atPoint({ type }, params);
    return { action: { ...action, modifiers: modifiersOf(params) }, target };
  };
  return { foreground: true, input: true, call };
}

const pointText = (x: number, y: number) => `${Math.round(x)},${Math.round(y)}`;

/**
 * Gives an empty object instead of an undefined `name`, so the mediator can pick a default. A null
 * name is refused.
 */
const nameOf = (params: Params) =>
  params.name === undefined ? {} : { name: stringOf(params, 'name', NAME_RE) };

const windowOf = (params: Params) => ({
  windowId: integerOf(params, 'windowId', 0, MAX_WINDOW_ID, 0),
});

const linesOf = (params: Params) => ({
  scrollDx: integerOf(params, 'dx', -MAX_SCROLL_LINES, MAX_SCROLL_LINES, 0),
  scrollDy: integerOf(params, 'dy', -MAX_SCROLL_LINES, MAX_SCROLL_LINES, 0),
});

const pointOf = (params: Params, what: string) =>
  numberOf(params[what], what, -MAX_POINTS, MAX_POINTS);

/**
 * Without a `form` even the empty string passes, so callers that need text must check its length.
 */
function stringOf(params: Params, what: string, form?: RegExp): string {
  const value = params[what];
  if (typeof value === 'string' && (!form || form.test(value))) return value;
  throw new InvalidArgument(`${what} must be a valid string`);
}

function numberOf(value: unknown, what: string, min: number, max: number): number {
  // NaN fails both comparisons, and the infinities fall outside the finite ranges used here.
  if (typeof value === 'number' && value >= min && value <= max) return value;
  throw new InvalidArgument(`${what} must be a number in ${min}..${max}`);
}

/** Without a fallback the argument is required. */
function integerOf(
  params: Params,
  what: string,
  min: number,
  max: number,
  fallback?: number,
): number {
  // Null counts as left out too. Without a fallback, undefined goes on to `numberOf`, which
  // refuses it.
  const value = numberOf(params[what] ?? fallback, what, min, max);
  if (Number.isInteger(value)) return value;
  throw new InvalidArgument(`${what} must be an integer`);
}

function modifiersOf({ modifiers = null }: Params): string[] {
  if (modifiers === null) return [];
  const isModifier = (value: unknown) => MODIFIERS.some((modifier) => modifier === value);
  // The length is checked first, so a huge list isn't walked. Duplicates pass as long as there are
  // at most five entries.
  if (Array.isArray(modifiers) && modifiers.length <= 5 && modifiers.every(isModifier)) {
    return modifiers;
  }
  throw new InvalidArgument(`modifiers must be a list of ${MODIFIERS.join(', ')}`);
}
