/*
 * Runs a program that takes requests as JSON lines on stdin and answers them on stdout, with a
 * desktop held in memory behind it. A request goes from the line splitter to the journal, then by
 * its `op` through a table of operations to the surface, and comes back as a reply with the same
 * `id`. Small converters translate between the snake_case fields of the wire and the camelCase
 * ones of the surface. Events such as `ready` and `takeover` share stdout with the replies but
 * carry no `id`. The first argument can choose a single probe or the permission guide instead.
 */
import { appendFileSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout } from 'node:timers/promises';
import {
  ComputerDriverError,
  type SurfaceCallOptions,
  type SurfaceDisplay,
  type SurfaceElementTarget,
  type SurfaceMouseAction,
  type SurfaceRect,
  type SurfaceWindow,
} from '../../src/computerActuator/driver/contract.ts';
import { SplitLines } from '../../src/util/splitLines.ts';
import { previewOperations } from './previewStreams.ts';
import { PROMPT_ANSWER } from './program.ts';
import { DesktopSurface } from './surface.ts';

// biome-ignore lint/suspicious/noExplicitAny: each operation knows its own fields.
type Fields = any;

const MAX_LINE_BYTES = 2 ** 20;
/**
 * All requests share this surface, so a fence from `abort` or an epoch from `ax_snapshot` still
 * holds for the requests that follow.
 */
const surface = new DesktopSurface();

/**
 * JSON escapes line breaks inside strings, so each message stays on one line.
 */
const say = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);

/**
 * Without `allowed_bundle_ids` the list is empty, which confines the caller to no app at all.
 * Without `url_policy` or `actor` their keys are left out rather than set to undefined.
 */
function caller({ actor, allowed_bundle_ids, url_policy }: Fields): SurfaceCallOptions {
  return {
    policy: {
      allowedAppIds: allowed_bundle_ids ?? [],
      ...(url_policy && {
        pagePolicy: {
          enforce: url_policy.enforce,
          epoch: url_policy.epoch,
          blockedDomains: url_policy.policy_blocked_domains,
        },
      }),
    },
    ...(actor && { actor: { ...actor, colorIndex: actor.color_index } }),
  };
}

const geometry = (display: SurfaceDisplay) => ({
  display_id: display.displayId,
  width_points: display.widthPoints,
  height_points: display.heightPoints,
  width_pixels: display.widthPixels,
  height_pixels: display.heightPixels,
  scale_factor: display.scaleFactor,
});

const windowOf = (window: SurfaceWindow) => ({
  window_id: window.windowId,
  title: window.title,
  x: window.x,
  y: window.y,
  width_points: window.widthPoints,
  height_points: window.heightPoints,
  scale_factor: window.scaleFactor,
});

/**
 * The rectangles go out with their field names unchanged, so `satisfies` makes the type checker
 * confirm the shape of `bounds`.
 */
const element = ({ appId, bounds, windowBounds }: SurfaceElementTarget) => ({
  bundle_id: appId,
  bounds: bounds satisfies SurfaceRect | undefined,
  window_bounds: windowBounds,
});

const focused = (app: Awaited<ReturnType<DesktopSurface['focused']>>) => ({
  app_name: app.appName,
  bundle_id: app.appId,
  pid: app.pid,
  window_title: app.windowTitle,
});

const image = (png: Uint8Array, widthPx: number, heightPx: number) => ({
  png_b64: Buffer.from(png).toString('base64'),
  width_px: widthPx,
  height_px: heightPx,
});

async function probe(): Promise<object> {
  const { mainDisplay, permissions, osVersion, executorVersion, appConfinementVersion } =
    await surface.describe();
  return {
    geometry: geometry(mainDisplay),
    grants: {
      accessibility: permissions.accessibility,
      screen_recording: permissions.screenCapture,
    },
    os_version: osVersion,
    helper_version: executorVersion,
    confinement_version: appConfinementVersion,
    agent_queues: surface.multiAgent(),
    preview_configure: true,
  };
}

/**
 * Makes an operation from a function that picks the action out of the request. Policy and actor
 * are read from the same request.
 */
const mouse =
  (read: (fields: Fields) => SurfaceMouseAction) =>
  (fields: Fields): Promise<void> =>
    surface.mouse(read(fields), caller(fields));

/**
 * `more` is what sets the kinds of click apart: `double_click` sends x, y and modifiers with
 * `clickCount: 2`.
 */
const click = (more: object) =>
  mouse(({ x, y, modifiers }) => ({ type: 'click', x, y, modifiers, ...more }));

/**
 * A request without an actor gives an empty scope, which means the whole surface: `abort` then
 * stops the calls of every agent, not just one.
 */
const scope = ({ actor }: Fields) => (actor ? { actorId: actor.id } : {});

/**
 * What an operation returns is merged into the reply, so one that returns nothing is answered with
 * `ok: true` alone.
 */
const operations: Record<string, (fields: Fields) => unknown> = {
  ...previewOperations,
  probe,
  click: click({}),
  double_click: click({ clickCount: 2 }),
  right_click: click({ button: 'right' }),
  move: mouse(({ x, y }) => ({ type: 'move', x, y })),
  drag: mouse(({ x, y, to_x: toX, to_y: toY, modifiers }) => ({
    type: 'drag',
    x,
    y,
    toX,
    toY,
    modifiers,
  })),
  scroll: mouse(({ x, y, dx: deltaXLines, dy: deltaYLines, modifiers }) => ({
    type: 'scroll',
    x,
    y,
    deltaXLines,
    deltaYLines,
    modifiers,
  })),
  key: (fields) => surface.key(fields.keys, caller(fields)),
  type: (fields) => surface.text(fields.text, caller(fields)),
  focused: async () => ({ focused: focused(await surface.focused()) }),
  abort: (fields) => surface.abort(scope(fields)),
  // Replies only when the calls running in its scope have ended and the fence is gone.
  clear_abort: (fields) => surface.clearAbort(scope(fields)),
  arm_takeover: ({ armed }) => surface.setTakeoverArmed(armed),
  ax_press: async (fields) => element(await surface.axPress(fields.ref, caller(fields))),
  ax_select: async (fields) => element(await surface.axSelect(fields.ref, caller(fields))),
  click_ref: async (fields) => element(await surface.clickRef(fields.ref, caller(fields))),

  async screenshot(fields) {
    const { max_long_edge_px: maxLongEdgePx } = fields;
    const capture = await surface.capture({ maxLongEdgePx, ...caller(fields) });
    return {
      ...image(capture.png, capture.widthPx, capture.heightPx),
      geometry: geometry(capture.display),
      focused: focused(capture.focused),
    };
  },

  async focus_app(fields) {
    // The request may give a name or an id: both `Notes` and `example.notes` resolve to
    // `example.notes`.
    const { appId } = await surface.focusApp(fields.app, caller(fields));
    return { resolved_bundle_id: appId };
  },

  async bind_app(fields) {
    const { appId, appName, pid } = await surface.bindApp(fields.app, caller(fields));
    return { resolved_bundle_id: appId, app_name: appName, pid };
  },

  async ax_snapshot(fields) {
    const { app: appId, include_menubar: includeMenubar, window_id: windowId } = fields;
    const tree = await surface.axSnapshot({ appId, includeMenubar, windowId, ...caller(fields) });
    const { text, epoch, nodeCount: node_count, truncated } = tree;
    return { text, epoch, node_count, truncated, bundle_id: tree.appId };
  },

  async ax_set_value(fields) {
    const { ref, text, confirm } = fields;
    return element(await surface.axSetValue(ref, text, { confirm, ...caller(fields) }));
  },

  async ax_scroll(fields) {
    const lines = { deltaXLines: fields.dx, deltaYLines: fields.dy };
    return element(await surface.axScroll(fields.ref, lines, caller(fields)));
  },

  // The surface reports an unknown app as undefined. The error thrown for it becomes a reply with
  // `ok: false` in `answer`.
  async resolve_app({ app }) {
    const bundle_id = await surface.resolveApp(app);
    if (bundle_id) return { bundle_id };
    throw new ComputerDriverError('APP_NOT_FOUND', `APP_NOT_FOUND: ${app}`);
  },

  async window_screenshot(fields) {
    const { app: appId, max_long_edge_px: maxLongEdgePx, window_id: windowId } = fields;
    const wanted = { appId, maxLongEdgePx, windowId, ...caller(fields) };
    const capture = await surface.windowScreenshot(wanted);
    return {
      ...image(capture.png, capture.widthPx, capture.heightPx),
      window: windowOf(capture.targetWindow),
      bundle_id: capture.appId,
    };
  },

  async pairing_prompt() {
    // The program lies in `bin`, so its parent folder is the one into which `answerPrompt` writes.
    const path = join(dirname(process.argv[1] ?? ''), '..', PROMPT_ANSWER);
    // Polls until an answer can be read, without a time limit. Other requests are served between
    // the tries.
    for (;;) {
      try {
        const answer = JSON.parse(readFileSync(path, 'utf8'));
        // An answer serves one prompt. Left in place, it would answer the next one too.
        rmSync(path);
        return answer;
      } catch {
        // Reached when the file doesn't exist yet, and also when it is read half written and
        // doesn't parse.
        await setTimeout(10);
      }
    }
  },

  /** Lets tests run code in the helper, so that it misbehaves. Real helpers have no such request. */
  run: ({ code }) => new Function('say', 'surface', code)(say, surface),
};

/**
 * Turns the outcome of an operation into a reply, so that a failed request doesn't end the helper.
 */
async function answer(op: string, fields: Fields): Promise<object> {
  try {
    // The await inside `try` catches rejected promises as well as errors thrown at once.
    const result = await operations[op]?.(fields);
    return { ok: true, ...(result as object | undefined) };
  } catch (error) {
    // Errors without a code, such as those thrown by code from `run`, count as `ACTION_FAILED`.
    const { code = 'ACTION_FAILED', message, blockedHost, appId } = error as ComputerDriverError;
    // Keeps the code from appearing twice: `STALE_REF: take a new snapshot` stays as it is, while
    // a plain `x` becomes `ACTION_FAILED: x`.
    const text = message.startsWith(code) ? message : `${code}: ${message}`;
    return {
      ok: false,
      error_code: code,
      error: text,
      blocked_host: blockedHost,
      bundle_id: appId,
    };
  }
}

/** Stands in for the panel beside the macOS settings, with a user who follows it at once. */
function runGuide(note: (entry: object) => void): void {
  say({ event: 'perm_guide_shown' });
  say({ event: 'perm_guide_dropped', accepted: true, operation: 'copy', on_settings: true });
  say({ event: 'perm_guide_state', state: 'enable', by: 'drop' });
  const lines = createInterface({ input: process.stdin });
  lines.on('line', (line) => note(JSON.parse(line)));
  lines.on('close', () => process.exit());
}

/** Stands in for the native program that acts on a Mac. Its desktop exists in memory only. */
export async function runHelper(journal: string): Promise<void> {
  // Written synchronously, so a request is in the journal before it is carried out, and a test
  // that has the reply can find it there.
  const note = (entry: object) => appendFileSync(journal, `${JSON.stringify(entry)}\n`);
  // Nothing listens to stdin in this mode, so the process ends by itself after the report.
  if (process.argv[2] === 'probe') return void say(await probe());
  if (process.argv[2] === 'perm-guide') return runGuide(note);
  const serve = async (line: Buffer) => {
    const { id, op, ...fields } = JSON.parse(line.toString());
    note({ op, ...fields });
    const reply = await answer(op, fields);
    // A request without an id is carried out too, but neither its result nor its failure is
    // reported.
    if (id !== undefined) say({ id, ...reply });
  };
  const lines = new SplitLines(MAX_LINE_BYTES);
  process.stdin.on('data', (chunk) => {
    // Requests aren't awaited, as an `abort` must get through while the call that it stops is
    // still running. Replies can therefore come in another order than the requests, and the id
    // tells them apart.
    for (const line of lines.push(chunk)) void serve(line);
  });
  // Needed because the timers of open preview streams would keep the process alive.
  process.stdin.on('end', () => process.exit());
  surface.onUserInput(({ reason, observedAtMs: observed_at_unix_ms }) =>
    say({ event: 'takeover', reason, observed_at_unix_ms }),
  );
  // Comes last, so that whoever waits for it finds the listeners for requests and user input in
  // place.
  say({ event: 'ready' });
}
