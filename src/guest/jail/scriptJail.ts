/*
 * Admits script runs from Hub pages, queues those that find no free place, and turns whatever
 * happens to them into an outcome. A request is checked for its sender, the sandbox, its form and
 * the limits, in this order, and then enters the queue. `#pumpJailQueue` moves runs from there to
 * the active set when one is added and when one ends. The latch of a run holds its outcome, which
 * an abort, its sender or the run itself may offer. The pool supplies the pages and is asked to
 * refill after a run.
 */
import { app, type WebContents, type WebFrameMain } from 'electron';
import { unexpected } from '../../util/unexpected.ts';
import { failResult, OutcomeLatch, type ScriptJailOutcome } from './jailOutcome.ts';
import { JailSpawnError } from './jailPage.ts';
import { ScriptJailPool } from './jailPool.ts';
import { faultOfRequest, isValidJailId, type ScriptJailRequest } from './jailRequest.ts';
import { runInJail } from './jailRun.ts';
import { assertAuthorizedJailSender, registerSenderAbortCallback } from './jailSenders.ts';

/**
 * Four of eight places means that one page can't take them all, while two busy pages can.
 */
const MAX_CONCURRENT_JAILS_PER_SENDER = 4;
const MAX_CONCURRENT_JAILS_GLOBAL = 8;
const MAX_QUEUED_JAILS_PER_SENDER = 8;
const MAX_QUEUED_JAILS_GLOBAL = 32;

interface JailRun {
  jailId: string;
  senderId: number;
  /** Starts a queued run. */
  admit(): void;
  /** Ends the run with this outcome, unless it has one already. */
  end(outcome: ScriptJailOutcome): void;
}

/**
 * Runs scripts that an agent has written, for Hub pages. A script can reach nothing but a message port to its
 * Hub page, which judges each call that comes through it.
 */
export class ScriptJail {
  readonly #pool: ScriptJailPool;
  /** Runs that wait for a free place, oldest first. */
  readonly #queuedJails = new Set<JailRun>();
  /**
   * Runs that hold a place. A run is in one of the two sets at a time: the pump moves it here, and
   * `#run` removes it when it ends.
   */
  readonly #activeJails = new Set<JailRun>();

  constructor({ pool = new ScriptJailPool() } = {}) {
    this.#pool = pool;
  }

  /**
   * Nothing is awaited between the search for a duplicate id and the run's entry in the queue, so
   * two requests with the same id can't both pass. An await in between would break this, and the
   * limits as well. A sender that isn't allowed makes the promise reject; other refusals resolve
   * with a failed outcome.
   */
  async runScriptInJail(
    sender: WebContents,
    payload: unknown,
    senderFrame: WebFrameMain | null,
  ): Promise<ScriptJailOutcome> {
    assertAuthorizedJailSender(sender, senderFrame);
    if (!isSandboxed()) {
      const reason = 'Script jail requires Chromium OS sandboxing (--no-sandbox is active)';
      return failResult('SANDBOX_UNAVAILABLE', reason);
    }
    const fault = faultOfRequest(payload, (jailId) => this.#find(jailId) !== undefined);
    if (fault) return failResult('INVALID_REQUEST', fault);
    const excess = this.#whyFull(sender.id);
    if (excess) return failResult('RESOURCE_LIMIT', excess);
    return this.#run(payload as ScriptJailRequest, sender);
  }

  abortScriptInJail(
    sender: WebContents,
    jailId: unknown,
    senderFrame: WebFrameMain | null,
  ): boolean {
    assertAuthorizedJailSender(sender, senderFrame);
    const run = isValidJailId(jailId) ? this.#find(jailId) : undefined;
    // An unknown id gives undefined here and so ends the same way as another page's run: the
    // caller can't tell the two apart.
    if (run?.senderId !== sender.id) return false;
    run.end(failResult('SCRIPT_ABORTED', 'Script aborted by host'));
    return true;
  }

  /** Resolves with whether a page is ready for the next run. */
  async warmScriptJail(sender: WebContents, senderFrame: WebFrameMain | null): Promise<boolean> {
    assertAuthorizedJailSender(sender, senderFrame);
    if (!isSandboxed()) return false;
    try {
      await this.#pool.ensurePoolReady();
      this.#pool.schedulePoolRefill();
      return (await this.waitForScriptJailPoolIdle()).idleWarmJails > 0;
    } catch (error) {
      if (!(error instanceof JailSpawnError)) unexpected(error);
      return false;
    }
  }

  /**
   * Counts only idle pages that still exist, since a page may be destroyed while the pool still
   * lists it.
   */
  getScriptJailPoolSnapshot() {
    const { poolActivated, idleWarmJails, inFlightWarmups } = this.#pool;
    const alive = idleWarmJails.filter(({ page }) => !page.isDestroyed());
    return {
      poolActivated,
      idleWarmJails: alive.length,
      idleWarmWebContentsIds: alive.map(({ page }) => page.id),
      warmingJails: inFlightWarmups.size,
      runningJails: this.#activeJails.size,
      runningIds: [...this.#activeJails].map(({ jailId }) => jailId),
      queuedJails: this.#queuedJails.size,
      queuedIds: [...this.#queuedJails].map(({ jailId }) => jailId),
    };
  }

  async waitForScriptJailPoolIdle() {
    const { inFlightWarmups } = this.#pool;
    // Checks again after the wait, because further warm-ups may have been added in the meantime.
    while (inFlightWarmups.size > 0) await Promise.all(inFlightWarmups);
    return this.getScriptJailPoolSnapshot();
  }

  async #run(request: ScriptJailRequest, sender: WebContents): Promise<ScriptJailOutcome> {
    const latch = new OutcomeLatch();
    const admission = Promise.withResolvers<void>();
    const run: JailRun = {
      jailId: request.jailId,
      senderId: sender.id,
      admit: admission.resolve,
      // Takes a waiting run out of the queue so that it can't be admitted any more. For an active
      // run the deletion does nothing, and the latch, which `runInJail` holds too, carries the
      // outcome.
      end: (outcome) => {
        this.#queuedJails.delete(run);
        latch.offer(outcome);
      },
    };
    const unwatch = registerSenderAbortCallback(sender, run.end);
    // Even a run that could start at once goes through the queue. The pump then admits it before
    // anything is awaited.
    this.#queuedJails.add(run);
    this.#pumpJailQueue();
    try {
      await Promise.race([admission.promise, latch.settled]);
      // A run that was ended while it waited has an outcome by now, so no page is used for it.
      return latch.outcome ?? (await runInJail(request, sender, latch, this.#pool));
    } catch (error) {
      // An outcome that came first wins over a later error, such as a page that fails to start
      // after the run was aborted.
      if (latch.outcome) return latch.outcome;
      const { message } = error as Error;
      if (error instanceof JailSpawnError) return failResult('JAIL_CRASHED', message);
      unexpected(error);
      return failResult('INTERNAL_ERROR', message);
    } finally {
      unwatch();
      // Must come before the pump, which would otherwise count this run as active and leave its
      // place empty.
      this.#activeJails.delete(run);
      this.#pumpJailQueue();
      this.#pool.schedulePoolRefill();
    }
  }

  /** Starts queued runs. A Hub page that has reached its own limit doesn't hold up the others. */
  #pumpJailQueue(): void {
    while (this.#activeJails.size < MAX_CONCURRENT_JAILS_GLOBAL) {
      // A set keeps the order of insertion, so this finds the oldest run whose page is below its
      // limit. If page A has four active runs and a fifth waiting, a later run of page B starts
      // first.
      const next = this.#queuedJails.values().find(({ senderId }) => this.#mayStart(senderId));
      if (!next) return;
      this.#queuedJails.delete(next);
      this.#activeJails.add(next);
      next.admit();
    }
  }

  #mayStart(senderId: number): boolean {
    return countOf(this.#activeJails, senderId) < MAX_CONCURRENT_JAILS_PER_SENDER;
  }

  /** The reason why the sender's next run can neither start nor wait. Undefined if it can. */
  #whyFull(senderId: number): string | undefined {
    const queued = countOf(this.#queuedJails, senderId);
    const isFree = this.#activeJails.size < MAX_CONCURRENT_JAILS_GLOBAL;
    // A page with a free place and nothing queued may start even when others have filled the
    // global queue. With four active and seven queued runs the next may still wait; with eight
    // queued it is refused.
    if (isFree && this.#mayStart(senderId) && queued === 0) return undefined;
    if (queued >= MAX_QUEUED_JAILS_PER_SENDER) {
      return `Too many queued script jails for sender (max ${MAX_QUEUED_JAILS_PER_SENDER})`;
    }
    if (this.#queuedJails.size >= MAX_QUEUED_JAILS_GLOBAL) {
      return `Too many queued script jails globally (max ${MAX_QUEUED_JAILS_GLOBAL})`;
    }
    return undefined;
  }

  /**
   * Searches the runs of all Hub pages, which makes ids unique among them. Callers that act on a
   * run must compare its sender themselves.
   */
  #find(jailId: string): JailRun | undefined {
    return [...this.#queuedJails, ...this.#activeJails].find((run) => run.jailId === jailId);
  }
}

/**
 * The limits are counted per instance, so the global ones hold only among callers that share this
 * one.
 */
export const scriptJail = new ScriptJail();

const countOf = (runs: Set<JailRun>, senderId: number) =>
  [...runs].filter((run) => run.senderId === senderId).length;

/** Without the operating system's sandbox a page could break out of its process. */
const isSandboxed = () => !app.commandLine.hasSwitch('no-sandbox');
