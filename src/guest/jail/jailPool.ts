import { app, type Session, type WebContentsView } from 'electron';
import { unexpected } from '../../util/unexpected.ts';
import { createJailPage, type JailPage, JailSpawnError, loadJailPage } from './jailPage.ts';
import { closeOffSession, getScriptJailSession, removeFrameScripts } from './jailSession.ts';

export const SCRIPT_JAIL_POOL_TARGET_IDLE = 2;
/** After more crashes of waiting pages in a row the pool isn't refilled until the next run. */
const MAX_CONSECUTIVE_IDLE_DEATHS = 3;
const SCRIPT_JAIL_ACQUIRE_TIMEOUT_MS = 10_000;
const MAX_WARM_UP_RETRIES = 2;

interface WarmJail extends JailPage {
  /** Stops the pool from replacing the page when it ends. */
  detach(): void;
}

/**
 * Keeps pages ready for runs, from the first run or warm-up on. Each page serves a single run, and none was
 * created while another component's preload script was registered in the session.
 */
export class ScriptJailPool {
  /** Pages that wait for a run, oldest first. */
  readonly idleWarmJails: WarmJail[] = [];
  readonly inFlightWarmups = new Set<Promise<void>>();
  poolActivated = false;
  /** Keeps the views of all jail pages from being garbage-collected, as no window refers to them. */
  readonly #liveJailViews = new Set<WebContentsView>();
  #consecutiveIdleDeaths = 0;
  #preloadEpoch = 0;
  /** How long a run may wait for its page. */
  readonly initializationTimeoutMs: number;

  constructor({ initializationTimeoutMs = SCRIPT_JAIL_ACQUIRE_TIMEOUT_MS } = {}) {
    this.initializationTimeoutMs = initializationTimeoutMs;
  }

  /** Activates the pool. Called before every run, as it also locks the session down again. */
  async ensurePoolReady(): Promise<void> {
    await this.hardenScriptJailSession(getScriptJailSession());
    if (!this.poolActivated) app.once('quit', () => this.dispose());
    this.poolActivated = true;
    this.#consecutiveIdleDeaths = 0;
  }

  /** Resolves with the number of other components' preload scripts that were removed. */
  async hardenScriptJailSession(jailSession: Session): Promise<number> {
    const removed = this.#scrubAndAssertZeroSessionPreloads(jailSession);
    await closeOffSession(jailSession);
    if (removed > 0) this.schedulePoolRefill();
    return removed;
  }

  async acquireJailForRun(): Promise<JailPage> {
    await this.ensurePoolReady();
    for (let jail = this.#takeIdle(); jail; jail = this.#takeIdle()) {
      if (!jail.page.isDestroyed()) {
        this.schedulePoolRefill();
        return jail;
      }
      this.#liveJailViews.delete(jail.view);
    }
    try {
      return await this.#spawnJail();
    } finally {
      this.schedulePoolRefill();
    }
  }

  schedulePoolRefill(): void {
    if (!this.poolActivated || this.#consecutiveIdleDeaths > MAX_CONSECUTIVE_IDLE_DEATHS) return;
    while (this.idleWarmJails.length + this.inFlightWarmups.size < SCRIPT_JAIL_POOL_TARGET_IDLE) {
      const warmup = this.#warmUp().finally(() => this.inFlightWarmups.delete(warmup));
      this.inFlightWarmups.add(warmup);
    }
  }

  closeJailView({ view, page }: JailPage): void {
    this.#liveJailViews.delete(view);
    if (!page.isDestroyed()) page.close();
  }

  /** Closes the waiting pages. A page with a run is closed at the end of that run. */
  dispose(): void {
    this.poolActivated = false;
    this.#closeAllIdleWarmJails();
  }

  /**
   * Removes all preload scripts from the session, and the waiting pages if there were any, since they may have
   * loaded them.
   */
  #scrubAndAssertZeroSessionPreloads(jailSession: Session): number {
    const removed = removeFrameScripts(jailSession);
    if (removed > 0) {
      this.#preloadEpoch += 1;
      this.#closeAllIdleWarmJails();
    }
    return removed;
  }

  async #spawnJail(): Promise<JailPage & { epoch: number }> {
    const jailSession = getScriptJailSession();
    this.#scrubAndAssertZeroSessionPreloads(jailSession);
    const epoch = this.#preloadEpoch;
    const jail = createJailPage(jailSession);
    this.#liveJailViews.add(jail.view);
    jail.page.once('destroyed', () => this.#liveJailViews.delete(jail.view));
    try {
      await loadJailPage(jail.page, this.initializationTimeoutMs);
    } catch (error) {
      this.closeJailView(jail);
      throw error instanceof JailSpawnError ? error : new JailSpawnError((error as Error).message);
    }
    return { ...jail, epoch };
  }

  async #warmUp(): Promise<void> {
    const jail = await this.#createWarmJailEntry();
    if (!jail) return;
    const { poolActivated, idleWarmJails } = this;
    const isWanted = poolActivated && idleWarmJails.length < SCRIPT_JAIL_POOL_TARGET_IDLE;
    if (isWanted && !jail.page.isDestroyed()) idleWarmJails.push(jail);
    else this.#discard(jail);
  }

  async #createWarmJailEntry(): Promise<WarmJail | undefined> {
    for (let attempt = 0; attempt <= MAX_WARM_UP_RETRIES; attempt++) {
      const jail = await this.#spawnJail().catch((error) => {
        if (!(error instanceof JailSpawnError)) unexpected(error);
      });
      if (!jail) return undefined;
      const isCurrent = jail.epoch === this.#preloadEpoch;
      const isAlive = !jail.page.isDestroyed();
      if (this.poolActivated && isCurrent && isAlive) return this.#replaceOnceDead(jail);
      this.closeJailView(jail);
      if (!this.poolActivated || isCurrent) return undefined;
    }
    return undefined;
  }

  #replaceOnceDead(jail: JailPage): WarmJail {
    const { page } = jail;
    const replace = () => {
      const index = this.idleWarmJails.indexOf(warmJail);
      if (index >= 0) this.idleWarmJails.splice(index, 1);
      this.#discard(warmJail);
      this.#consecutiveIdleDeaths += 1;
      this.schedulePoolRefill();
    };
    page.once('render-process-gone', replace);
    page.once('destroyed', replace);
    const detach = () => {
      page.off('render-process-gone', replace);
      page.off('destroyed', replace);
    };
    const warmJail = { ...jail, detach };
    return warmJail;
  }

  #takeIdle(): WarmJail | undefined {
    const jail = this.idleWarmJails.shift();
    jail?.detach();
    return jail;
  }

  #discard(jail: WarmJail): void {
    jail.detach();
    this.closeJailView(jail);
  }

  #closeAllIdleWarmJails(): void {
    for (const jail of this.idleWarmJails.splice(0)) this.#discard(jail);
  }
}
