/**
 * What a platform brings along so that agents can use its desktop. The contract only grows: a new
 * capability is a new optional member, so that older surfaces keep working.
 *
 * Positions are points from the top left corner of the main display, in one space for all displays.
 * Apps are named by their platform's id. Parameters called `app` also take a display name.
 */

/** The agent that a call is made for. */
export interface ComputerActor {
  id: string;
  label?: string;
  /** Index into the palette in which surfaces draw agents. */
  colorIndex: number;
}

/** What a call may reach. Enforced by the surface before anything is touched. */
export interface ConfinementPolicy {
  /** The only apps that the call may reach. */
  allowedAppIds: string[];
  pagePolicy?: SurfacePagePolicy;
}

export interface SurfacePagePolicy {
  enforce: boolean;
  /** The policy's version. */
  epoch: number;
  blockedDomains: string[];
}

export interface SurfaceCallOptions {
  policy: ConfinementPolicy;
  /** Fires when the request is given up; a surface may end its call early then. */
  signal?: AbortSignal;
  actor?: ComputerActor;
}

/** What a fence covers: one agent, or without one the whole surface. */
export interface AbortScope {
  actorId?: string;
}

export interface SurfaceDescription {
  mainDisplay: SurfaceDisplay;
  /** What the operating system grants. */
  permissions: { accessibility: boolean; screenCapture: boolean };
  osVersion: string;
  executorVersion: string;
  /**
   * What the surface enforces and reports. 0: nothing, so it gets no input. 1: the allowed apps, and
   * their windows beyond the captured display. 2: also the page policy. 3: also the background
   * actions.
   */
  appConfinementVersion: number;
}

export interface SurfaceDisplay {
  displayId: number;
  widthPoints: number;
  heightPoints: number;
  widthPixels: number;
  heightPixels: number;
  scaleFactor: number;
}

/** The frontmost app and its window; any text may be empty. */
export interface SurfaceFocusedApp {
  appName: string;
  appId: string;
  pid: number;
  windowTitle: string;
}

export interface SurfaceImage {
  png: Uint8Array<ArrayBuffer>;
  widthPx: number;
  heightPx: number;
  /** The browser pages that it shows. */
  browserPages?: SurfacePageReport[];
}

export interface SurfaceCapture extends SurfaceImage {
  display?: SurfaceDisplay;
  focused?: SurfaceFocusedApp;
  /** Tells the model of an allowed app's window on a display that isn't captured. */
  windowOffDisplay?: string;
}

export interface SurfaceWindowCapture extends SurfaceImage {
  targetWindow: SurfaceWindow;
  appId?: string;
}

export interface SurfacePageReport {
  appId: string;
  host: string;
  url: string;
  /** `allowed`, `neutral`, `needs_permission`, `unreadable` or `policy_blocked`. */
  verdict: string;
  redacted: boolean;
}

export type SurfaceMouseAction =
  | {
      type: 'click';
      x: number;
      y: number;
      /** Absent: a single click. */
      clickCount?: 2;
      /** Absent: the left button. */
      button?: 'right';
      modifiers: string[];
    }
  | { type: 'move'; x: number; y: number }
  | { type: 'drag'; x: number; y: number; toX: number; toY: number; modifiers: string[] }
  | ({
      type: 'scroll';
      /** Absent: where the pointer is. */
      x?: number;
      y?: number;
      modifiers: string[];
    } & ScrollLines);

export interface ScrollLines {
  deltaXLines: number;
  deltaYLines: number;
}

export interface SurfaceBoundApp {
  appId: string;
  appName: string;
  pid: number;
}

export interface SurfaceAxSnapshot {
  /** A line for each element, which holds the element's ref. */
  text: string;
  epoch: number;
  nodeCount: number;
  truncated: boolean;
  targetWindow?: SurfaceWindow;
  appId?: string;
}

export interface SurfaceRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The app, element and window that an element action reached. */
export interface SurfaceElementTarget {
  appId: string;
  bounds?: SurfaceRect;
  windowBounds?: SurfaceRect;
}

export interface SurfaceWindow {
  windowId: number;
  title: string;
  x: number;
  y: number;
  widthPoints: number;
  heightPoints: number;
  scaleFactor: number;
}

/** Input of the user, not posted by the surface itself. */
export interface SurfaceUserInput {
  reason: string;
  observedAtMs: number;
}

/** The executor, a process that does the surface's work, has started or ended. */
export type SurfaceExecutorEvent = { state: 'ready' } | { state: 'exited'; reason: string };

/** Every call fails with a `ComputerDriverError`. */
export interface ComputerSurfaceDriver {
  /** Must stay the same when the application starts again. */
  readonly surfaceId: string;
  /** Called every few seconds, so it must be cheap. */
  describe(options?: { signal?: AbortSignal }): Promise<SurfaceDescription>;
  capture(options: SurfaceCallOptions & { maxLongEdgePx: number }): Promise<SurfaceCapture>;
  mouse(action: SurfaceMouseAction, options: SurfaceCallOptions): Promise<void>;
  key(keys: string, options: SurfaceCallOptions): Promise<void>;
  text(text: string, options: SurfaceCallOptions): Promise<void>;
  /** The user has allowed this app already. */
  focusApp(app: string, options: Omit<SurfaceCallOptions, 'policy'>): Promise<{ appId: string }>;
  focused(options?: { signal?: AbortSignal }): Promise<SurfaceFocusedApp | undefined>;
  /**
   * Ends what runs in the scope with `USER_TAKEOVER`, and lets nothing more happen there. Returns at
   * once. A surface that can't tell agents apart may fence everything.
   */
  abort(scope?: AbortScope): void;
  /** Lifts the scope's fence, once what ran there has returned. */
  clearAbort(scope?: AbortScope): Promise<void>;
  /** Armed, the surface watches for real input. */
  setTakeoverArmed(armed: boolean): void;
  /** By the time a listener hears of real input, the surface has fenced itself. */
  onUserInput(listener: (input: SurfaceUserInput) => void): () => void;
  /** A new executor has no fences and isn't armed. */
  onExecutorEvent?(listener: (event: SurfaceExecutorEvent) => void): () => void;
}

/**
 * Works beside the user: nothing here moves the pointer, posts input or changes the frontmost app.
 * An element's ref reads `s<epoch>:e<N>`, with the agent's own tag and a dot before it where agents
 * work side by side; it fails with `STALE_REF` once its snapshot is gone.
 */
export interface ComputerBackgroundDriver {
  /** The user has allowed this app already. */
  bindApp(app: string, options: Omit<SurfaceCallOptions, 'policy'>): Promise<SurfaceBoundApp>;
  axSnapshot(
    options: SurfaceCallOptions & { appId: string; includeMenubar: boolean; windowId?: number },
  ): Promise<SurfaceAxSnapshot>;
  axPress(ref: string, options: SurfaceCallOptions): Promise<SurfaceElementTarget>;
  axSetValue(
    ref: string,
    text: string,
    options: SurfaceCallOptions & { confirm: boolean },
  ): Promise<SurfaceElementTarget>;
  axSelect(ref: string, options: SurfaceCallOptions): Promise<SurfaceElementTarget>;
  axScroll(
    ref: string,
    lines: ScrollLines,
    options: SurfaceCallOptions,
  ): Promise<SurfaceElementTarget>;
  windowScreenshot(
    options: SurfaceCallOptions & { appId: string; windowId?: number; maxLongEdgePx: number },
  ): Promise<SurfaceWindowCapture>;

  /** Looks an app up, and touches nothing. Fails when it can't tell. */
  resolveApp?(app: string): Promise<string | undefined>;
  /** Clicks an element as the user would, and focuses its app first where that is needed. */
  clickRef?(ref: string, options: SurfaceCallOptions): Promise<SurfaceElementTarget>;
  /** An app was just bound, so its window may be shown to the user. */
  notePreviewTarget?(appId: string, options: Omit<SurfaceCallOptions, 'signal'>): void;
}

export interface ComputerMultiAgentDriver {
  /** Whether agents now work side by side, each with its own fence and refs. */
  multiAgent(): boolean;
}

const BACKGROUND_MEMBERS: readonly (keyof ComputerBackgroundDriver)[] = [
  'bindApp',
  'axSnapshot',
  'axPress',
  'axSetValue',
  'axSelect',
  'axScroll',
  'windowScreenshot',
];

/** A surface with only some of the members works in the foreground only. */
export function supportsBackground(
  driver: ComputerSurfaceDriver & Partial<ComputerBackgroundDriver>,
): driver is ComputerSurfaceDriver & ComputerBackgroundDriver {
  return BACKGROUND_MEMBERS.every((member) => typeof driver[member] === 'function');
}

export function supportsMultiAgent(
  driver: ComputerSurfaceDriver & Partial<ComputerMultiAgentDriver>,
): boolean {
  return driver.multiAgent?.() === true;
}

/** The model reads the message as it stands: it begins with the code and a colon. */
export class ComputerDriverError extends Error {
  override name = 'ComputerDriverError';
  readonly code: string;
  /** The host that the page policy refused. */
  readonly blockedHost: string | undefined;
  /** The app that the call had reached before it failed. */
  readonly appId: string | undefined;
  /** Names the cause more exactly than the code. */
  readonly reason: string | undefined;

  constructor(
    code: string,
    message: string,
    options: { blockedHost?: string; appId?: string; reason?: string } = {},
  ) {
    super(message);
    this.code = code;
    this.blockedHost = options.blockedHost;
    this.appId = options.appId;
    this.reason = options.reason;
  }
}
