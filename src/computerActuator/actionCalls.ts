import type { ComputerRequest } from '../actuator/proto/gen/computer_payload_pb.js';
import type { ComputerActuator, ComputerRun } from './actuator.ts';
import {
  type ComputerBackgroundDriver,
  ComputerDriverError,
  type ConfinementPolicy,
  type SurfaceAxSnapshot,
  type SurfaceCallOptions,
  type SurfaceElementTarget,
  type SurfaceWindowCapture,
  supportsBackground,
} from './driver/contract.ts';
import { clamp, DEFAULT_LONG_EDGE_PX, MAX_LONG_EDGE_PX, MIN_LONG_EDGE_PX } from './limits.ts';
import { type DriverCall, toDriverPolicy } from './operations.ts';

/** What a surface call reached: an element, an accessibility tree or a window, and its app. */
export interface Reached extends Partial<SurfaceElementTarget> {
  tree?: SurfaceAxSnapshot;
  window?: SurfaceWindowCapture;
}

type ElementCall = Extract<DriverCall, { ref: string }>;
type AppCall = Extract<DriverCall, { kind: 'bindApp' | 'axSnapshot' | 'windowScreenshot' }>;

const REF = /^(?:[\w-]+\.)?s(\d+):e\d+$/;

/** Makes the surface calls of one batch, each limited to the apps that it may reach. */
export class ActionCalls {
  /** The app of the latest background action, whose accessibility tree shows what the action did. */
  lastApp = '';
  readonly #actuator: ComputerActuator;
  readonly #request: ComputerRequest;
  readonly #run: ComputerRun;
  /** Ids of the apps that the batch may reach. Those that it opens are added: the user allowed them. */
  readonly #allowed: Set<string>;
  /** Ids of the apps that no other agent works in, in lower case. */
  readonly #locked: Set<string>;
  /** The apps of this batch's snapshots, by epoch. */
  readonly #snapshotApps = new Map<string, string>();

  constructor(actuator: ComputerActuator, request: ComputerRequest, run: ComputerRun) {
    this.#actuator = actuator;
    this.#request = request;
    this.#run = run;
    this.#allowed = new Set(request.allowedBundleIds);
    this.#locked = new Set(request.lockedBundleIds.map((id) => id.toLowerCase()));
  }

  /** Options of calls that read, and of those that use an app's accessibility elements. */
  get confinedOptions(): SurfaceCallOptions {
    const policy = toDriverPolicy(this.#allowed, this.#request.urlPolicy);
    return { ...this.#callerOptions, policy };
  }

  get maxLongEdgePx(): number {
    const asked = this.#request.maxScreenshotLongEdgePx || DEFAULT_LONG_EDGE_PX;
    return clamp(asked, MIN_LONG_EDGE_PX, MAX_LONG_EDGE_PX);
  }

  async perform(call: DriverCall, clickRef = false): Promise<Reached> {
    const { driver } = this.#actuator;
    switch (call.kind) {
      case 'mouse':
        await driver.mouse(call.action, this.#inputOptions);
        return {};
      case 'key':
        await driver.key(call.keys, this.#inputOptions);
        return {};
      case 'text':
        await driver.text(call.text, this.#inputOptions);
        return {};
      case 'focusApp': {
        const { appId } = await driver.focusApp(call.app, this.#callerOptions);
        if (appId) this.#allowed.add(appId);
        if (appId) this.#locked.add(appId.toLowerCase());
        this.#actuator.setAppName(appId || call.app);
        return { appId };
      }
      default:
        // What remains acts on an app in the background.
        break;
    }
    if (!supportsBackground(driver)) {
      const text = 'ACTION_FAILED: this surface has no background capability';
      throw new ComputerDriverError('ACTION_FAILED', text);
    }
    if (!('ref' in call)) return this.#performOnApp(driver, call);
    // Should this call fail, the batch must not show the tree of an earlier action's app.
    this.lastApp = '';
    try {
      const target = clickRef
        ? await this.#clickRef(driver, call.ref)
        : await this.#performOnElement(driver, call);
      this.lastApp = target.appId;
      return target;
    } catch (error) {
      const known = error instanceof ComputerDriverError && error.appId;
      this.lastApp = known || this.#appOfRef(call.ref);
      throw error;
    }
  }

  /** Whether input was refused only because another agent works in that app. */
  isHeldByOther({ code, appId = '' }: ComputerDriverError): boolean {
    const id = appId.toLowerCase();
    const isAllowed = [...this.#allowed].some((allowed) => allowed.toLowerCase() === id);
    const isRefused = code === 'APP_NOT_ALLOWED' && this.#confinesToLocks;
    return isRefused && id !== '' && isAllowed && !this.#locked.has(id);
  }

  get #confinesToLocks(): boolean {
    return this.#actuator.isMultiAgent && this.#locked.size > 0;
  }

  get #callerOptions(): Omit<SurfaceCallOptions, 'policy'> {
    return { signal: this.#run.context.signal, actor: this.#run.actor };
  }

  /** Options of calls that post input, which must not land in an app that another agent works in. */
  get #inputOptions(): SurfaceCallOptions {
    const { policy, ...caller } = this.confinedOptions;
    const isHeld = (id: string) => !this.#confinesToLocks || this.#locked.has(id.toLowerCase());
    const allowedAppIds = policy.allowedAppIds.filter(isHeld);
    return { ...caller, policy: { ...policy, allowedAppIds } satisfies ConfinementPolicy };
  }

  async #performOnApp(driver: ComputerBackgroundDriver, call: AppCall): Promise<Reached> {
    if (call.kind === 'bindApp') {
      const { appId, appName } = await driver.bindApp(call.app, this.#callerOptions);
      if (appId) {
        this.#allowed.add(appId);
        this.lastApp = appId;
        const { policy, actor } = this.confinedOptions;
        driver.notePreviewTarget?.(appId, { policy, actor });
        this.#actuator.agents.noteAppName(appId, appName || appId);
      }
      this.#actuator.setAppName(appName || appId);
      return { appId };
    }
    if (call.kind === 'axSnapshot') {
      const { kind, ...wanted } = call;
      const tree = await driver.axSnapshot({ ...wanted, ...this.confinedOptions });
      this.lastApp = tree.appId || call.appId;
      this.#snapshotApps.set(String(tree.epoch), this.lastApp);
      return { appId: tree.appId, tree };
    }
    const { kind, ...wanted } = call;
    const { maxLongEdgePx } = this;
    const window = await driver.windowScreenshot({
      ...wanted,
      maxLongEdgePx,
      ...this.confinedOptions,
    });
    this.lastApp = window.appId || call.appId;
    const { x, y, widthPoints: width, heightPoints: height } = window.targetWindow;
    return { appId: window.appId, bounds: { x, y, width, height }, window };
  }

  #performOnElement(
    driver: ComputerBackgroundDriver,
    call: ElementCall,
  ): Promise<SurfaceElementTarget> {
    const { ref } = call;
    switch (call.kind) {
      case 'axPress':
        return driver.axPress(ref, this.confinedOptions);
      case 'axSelect':
        return driver.axSelect(ref, this.confinedOptions);
      case 'axScroll':
        return driver.axScroll(ref, call.lines, this.confinedOptions);
      case 'axSetValue':
        return driver.axSetValue(ref, call.text, {
          ...this.confinedOptions,
          confirm: call.confirm,
        });
    }
  }

  async #clickRef(driver: ComputerBackgroundDriver, ref: string): Promise<SurfaceElementTarget> {
    if (driver.clickRef) return driver.clickRef(ref, this.#inputOptions);
    const text = 'ACTION_FAILED: this surface has no clickRef; use axPress';
    throw new ComputerDriverError('ACTION_FAILED', text, { reason: 'ACTION_NOT_SUPPORTED' });
  }

  /** Empty if it could be one of several apps: refs in the wrong app's tree would mislead the model. */
  #appOfRef(ref: string): string {
    const app = this.#snapshotApps.get(REF.exec(ref)?.[1] ?? '');
    if (app) return app;
    const [only = '', ...others] = this.#allowed;
    return others.length === 0 ? only : '';
  }
}
