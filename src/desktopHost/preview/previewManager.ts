import type { DesktopHelper } from '../helper/desktopHelper.ts';
import type { HelperEvent, HelperReply } from '../helper/helperChild.ts';
import { textOf } from '../helper/helperValues.ts';
import { clampVideoSlots } from '../viewers/viewerProtocol.ts';
import type { FrameRecord } from './frameRecords.ts';
import {
  type PreviewAgent,
  type PreviewDemand,
  previewBudget,
  type WantedStream,
  wantedStreams,
} from './previewChoice.ts';
import {
  initialState,
  noteFrame,
  noteState,
  type PreviewBudget,
  type PreviewSource,
  type PreviewStream,
} from './previewStream.ts';
import type { PreviewTarget } from './previewTargets.ts';

const START_TIMEOUT_MS = 10_000;
const STOP_TIMEOUT_MS = 5000;
/** How long a failed stream waits for its next attempt. */
export const PREVIEW_RETRY_MS = 5000;
/** The error of a helper that is too old to know a request. */
const UNKNOWN_OP = /unknown op|unsupported|no such op/i;
/** The helper's error if the requested window belongs to another app. */
const MISMATCH = 'window_app_mismatch';

/** Receives the streams and their frames. */
interface PreviewSink {
  /** Gets all running streams, ordered by slot, after every change. */
  onStreams: (streams: PreviewStream[]) => void;
  onFrame: (stream: PreviewStream, record: FrameRecord) => void;
}

interface PreviewManagerOptions {
  helper: Pick<DesktopHelper, 'call' | 'probe' | 'onFrame' | 'onEvent' | 'onExit'>;
  sink: PreviewSink;
  /** Number of video tracks that a viewer has. */
  maxStreams?: number;
  log?: (line: string) => void;
}

interface PreviewSituation {
  /** The latest target comes first. */
  targets: readonly PreviewTarget[];
  agents: readonly PreviewAgent[];
  /** The user has taken the desktop: remote devices must not see what they do there. */
  paused: boolean;
  /** The user has stopped all agents: nothing is streamed any more. */
  userStopped: boolean;
}

/**
 * Has the helper stream what the agents work in, as long as there are viewers. A stream that is no longer
 * wanted is dropped here at once; the requests to the helper follow one after another.
 */
export class PreviewManager {
  readonly #options: PreviewManagerOptions;
  readonly #maxStreams: number;
  readonly #streams = new Map<string, PreviewStream>();
  #demand: PreviewDemand = { localViewers: 0, remoteRoots: new Set() };
  #targets: readonly PreviewTarget[] = [];
  #agents: ReadonlyMap<string, PreviewAgent> = new Map();
  #isPaused = false;
  #isUserStopped = false;
  #isStopped = false;
  /** Ids of streams that ended before the reply to their start was processed. */
  readonly #endedAtStart = new Set<unknown>();
  /** Ids of dropped streams that the helper must still be told to stop. */
  #leftovers: string[] = [];
  /** Streams that have failed, by key, with the timer that lets them start again. */
  readonly #resting = new Map<string, NodeJS.Timeout>();
  #queue: Promise<void> = Promise.resolve();
  /** The last `#reconcile` in the queue hasn't begun, so it will see all changes until then. */
  #isScheduled = false;
  /** Whether the helper can change the size and frame rate of a running stream. */
  #configureProbe: Promise<boolean> | undefined;
  /** The helper doesn't know `preview_user_control`. */
  #refusesUserControl = false;

  constructor(options: PreviewManagerOptions) {
    this.#options = options;
    this.#maxStreams = clampVideoSlots(options.maxStreams);
    const { helper } = options;
    helper.onFrame((record) => this.#onFrame(record));
    helper.onEvent('preview_state', (event) => this.#onState(event));
    helper.onExit(() => this.#onExit());
  }

  /** The running streams, ordered by slot. */
  current(): PreviewStream[] {
    return [...this.#streams.values()].sort((a, b) => a.slot - b.slot);
  }

  setDemand(localViewers: number, remoteRoots: Iterable<string>): void {
    this.#demand = { localViewers, remoteRoots: new Set(remoteRoots) };
    this.#prune();
    this.#schedule();
  }

  update({ targets, agents, paused, userStopped }: PreviewSituation): void {
    this.#targets = targets;
    this.#agents = new Map(agents.map((agent) => [agent.actorId, agent]));
    this.#isPaused = paused;
    this.#isUserStopped = userStopped;
    this.#prune();
    this.#applyUserControl();
    this.#schedule();
  }

  requestKeyframes(): void {
    for (const { streamId } of this.#streams.values()) this.requestKeyframe(streamId);
  }

  requestKeyframe(streamId: string): void {
    if (this.#find(streamId)) void this.#call('preview_keyframe', { stream_id: streamId });
  }

  /** Ends all streams for good. Resolves when the helper has been told. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    for (const timer of this.#resting.values()) clearTimeout(timer);
    this.#prune();
    await this.#queue;
    await this.#stopLeftovers();
  }

  #log(text: string): void {
    this.#options.log?.(`[DesktopHost] ${text}`);
  }

  #call(op: string, fields: object, timeoutMs = STOP_TIMEOUT_MS): Promise<HelperReply> {
    return this.#options.helper.call(op, fields, timeoutMs);
  }

  #find(streamId: unknown): PreviewStream | undefined {
    return [...this.#streams.values()].find((stream) => stream.streamId === streamId);
  }

  #isCurrent(stream: PreviewStream): boolean {
    return this.#streams.get(stream.key) === stream;
  }

  #wanted(): WantedStream[] {
    if (this.#isStopped || this.#isUserStopped) return [];
    return wantedStreams(this.#targets, this.#agents, this.#demand, this.#maxStreams);
  }

  /** Drops the streams that aren't wanted any more: viewers get no further frame of them. */
  #prune(): void {
    const { size } = this.#streams;
    const wanted = new Map(this.#wanted().map((source) => [source.key, source]));
    for (const stream of this.#streams.values()) {
      if (isSameSource(stream, wanted.get(stream.key))) continue;
      this.#streams.delete(stream.key);
      this.#leftovers.push(stream.streamId);
    }
    if (this.#streams.size < size) this.#tell();
  }

  #schedule(): void {
    if (this.#isStopped || this.#isScheduled) return;
    this.#isScheduled = true;
    this.#queue = this.#queue
      .then(() => {
        this.#isScheduled = false;
        return this.#reconcile();
      })
      .catch((error) => this.#log(`preview reconcile failed: ${error}`));
  }

  /** Brings the helper's streams in line. All may change during a request, so each is chosen afresh. */
  async #reconcile(): Promise<void> {
    await this.#stopLeftovers();
    for (const { key, mode, target } of this.#wanted()) {
      const stream = this.#streams.get(key);
      const { windowId } = target;
      if (stream && mode === 'window' && windowId && windowId !== stream.targetWindowId) {
        await this.#retarget(stream, windowId);
      }
    }
    // Running streams shrink before others begin, but grow only afterwards.
    const { longEdgePx, fps } = previewBudget(this.#streams.size);
    if (this.#budget.longEdgePx < longEdgePx || this.#budget.fps < fps) await this.#rebudget();
    for (let next = this.#nextToStart(); next; next = this.#nextToStart()) await this.#start(next);
    await this.#rebudget();
  }

  async #stopLeftovers(): Promise<void> {
    for (let id = this.#leftovers.shift(); id; id = this.#leftovers.shift()) {
      await this.#call('preview_stop', { stream_id: id });
    }
  }

  #nextToStart(): WantedStream | undefined {
    return this.#wanted().find(({ key }) => !this.#streams.has(key) && !this.#resting.has(key));
  }

  #retryLater(key: string): void {
    clearTimeout(this.#resting.get(key));
    const timer = setTimeout(() => {
      this.#resting.delete(key);
      this.#schedule();
    }, PREVIEW_RETRY_MS);
    this.#resting.set(key, timer.unref());
  }

  get #budget(): PreviewBudget {
    return previewBudget(this.#wanted().length);
  }

  async #start({ target, ...source }: WantedStream): Promise<void> {
    const { key, mode, appId } = source;
    const budget = this.#budget;
    const fields = {
      mode,
      ...budgetFields(budget),
      actor: { id: source.actorId },
      ...target.policyArgs,
      ...(mode === 'window' && { app: appId }),
    };
    const { windowId = 0 } = target;
    this.#endedAtStart.clear();
    let reply = await this.#call(
      'preview_start',
      { ...fields, ...(windowId && { window_id: windowId }) },
      START_TIMEOUT_MS,
    );
    if (reply.ok !== true && windowId) {
      if (textOf(reply.error).includes(MISMATCH)) {
        const what = `window_id ${windowId} is not a window of that app`;
        this.#log(`BUG preview_start ${key} ${what}: ${reply.error}`);
      }
      // The window may have closed. Without an id the helper chooses another one of the app.
      reply = await this.#call('preview_start', fields, START_TIMEOUT_MS);
    }
    const streamId = textOf(reply.stream_id);
    if (reply.ok !== true || !streamId) {
      this.#retryLater(key);
      return this.#log(`preview_start ${key} refused: ${reply.error_code} ${reply.error}`);
    }
    if (this.#endedAtStart.has(streamId)) return this.#retryLater(key);
    if (!this.#wanted().some((wanted) => isSameSource(source, wanted))) {
      return void (await this.#call('preview_stop', { stream_id: streamId }));
    }
    this.#streams.set(key, {
      ...source,
      streamId,
      bundleId: textOf(reply.bundle_id) || appId,
      slot: this.#freeSlot(),
      budget,
      targetWindowId: windowId,
      startedAtMs: performance.now(),
      userControl: false,
      remoteGated: false,
      ...initialState(reply),
    });
    this.#applyUserControl();
    this.#tell();
    // The stream's first keyframe may have come before the stream was known here.
    this.requestKeyframe(streamId);
  }

  #freeSlot(): number {
    const taken = new Set(this.current().map(({ slot }) => slot));
    let slot = 0;
    while (taken.has(slot)) slot++;
    return slot;
  }

  async #retarget(stream: PreviewStream, windowId: number): Promise<void> {
    const { key, streamId: stream_id } = stream;
    // Set before the reply, so that a window that the helper refuses isn't requested again.
    stream.targetWindowId = windowId;
    stream.window = undefined;
    const fields = { stream_id, window_id: windowId };
    const reply = await this.#call('preview_retarget', fields, START_TIMEOUT_MS);
    if (!this.#isCurrent(stream)) return;
    if (reply.ok !== true) {
      const bug = textOf(reply.error).includes(MISMATCH) ? 'BUG ' : '';
      return this.#log(`${bug}preview_retarget ${key} refused: ${reply.error_code} ${reply.error}`);
    }
    Object.assign(stream, initialState(reply));
    // The helper forgets this when a stream moves to another window.
    if (stream.userControl) void this.#sendUserControl(stream);
    this.#tell();
    this.requestKeyframe(stream.streamId);
  }

  /** Gives every stream the size and frame rate that fit the number of streams. */
  async #rebudget(): Promise<void> {
    const isStale = ({ budget }: PreviewStream) => !isSameBudget(budget, this.#budget);
    if (!this.current().some(isStale) || !(await this.#canConfigure())) return;
    for (const stream of this.current()) {
      if (!this.#isCurrent(stream) || !isStale(stream)) continue;
      stream.budget = this.#budget;
      const fields = { stream_id: stream.streamId, ...budgetFields(stream.budget) };
      const { ok, error_code, error } = await this.#call('preview_configure', fields);
      if (ok === true || !this.#isCurrent(stream)) continue;
      if (UNKNOWN_OP.test(textOf(error))) {
        this.#configureProbe = Promise.resolve(false);
        return this.#log(`preview_configure refused (${error}): streams keep their start budget`);
      }
      this.#log(`preview_configure ${stream.key} refused: ${error_code} ${error}`);
    }
  }

  /** Asked first, as older helpers would queue the unknown request behind their work for the agents. */
  async #canConfigure(): Promise<boolean> {
    this.#configureProbe ??= this.#options.helper.probe().then((information) => {
      if (information.preview_configure === true) return true;
      this.#log('the helper has no preview_configure: streams keep their start budget');
      return false;
    });
    try {
      return await this.#configureProbe;
    } catch {
      this.#configureProbe = undefined;
      return false;
    }
  }

  #applyUserControl(): void {
    const isOver = this.#isUserStopped || this.#isStopped;
    let hasChanged = false;
    for (const stream of this.#streams.values()) {
      const isTaken = this.#isPaused || this.#agents.get(stream.actorId)?.userControl === true;
      const remoteGated = isOver || isTaken;
      const userControl = !isOver && isTaken;
      if (remoteGated === stream.remoteGated && userControl === stream.userControl) continue;
      hasChanged = true;
      stream.remoteGated = remoteGated;
      if (userControl === stream.userControl) continue;
      stream.userControl = userControl;
      void this.#sendUserControl(stream);
    }
    if (hasChanged) this.#tell();
  }

  async #sendUserControl(stream: PreviewStream): Promise<void> {
    if (this.#refusesUserControl) return;
    const { streamId: stream_id, userControl: on } = stream;
    const { ok, error } = await this.#call('preview_user_control', { stream_id, on });
    if (!this.#isCurrent(stream)) return;
    if (ok === true) {
      // Remote devices need a keyframe to go on.
      if (!on) this.requestKeyframe(stream_id);
      return;
    }
    this.#refusesUserControl = true;
    this.#log(
      `preview_user_control refused (${error}): frames freeze while the user is in control`,
    );
  }

  #onFrame(record: FrameRecord): void {
    const stream = this.#find(record.streamId);
    if (!stream) return;
    if (noteFrame(stream, record)) this.#tell();
    this.#guard(() => this.#options.sink.onFrame(stream, record));
  }

  #onState({ stream_id, state, reason }: HelperEvent): void {
    const stream = this.#find(stream_id);
    if (!stream) {
      if (state === 'ended') this.#endedAtStart.add(stream_id);
      return;
    }
    if (state !== 'ended') {
      if (noteState(stream, state, reason)) this.#tell();
      return;
    }
    this.#log(`preview ${stream.key} ended: ${textOf(reason)}`);
    this.#streams.delete(stream.key);
    this.#retryLater(stream.key);
    this.#tell();
    this.#schedule();
  }

  /** The helper's streams ended with it. The next helper may be another version, and reuses their ids. */
  #onExit(): void {
    this.#leftovers = [];
    this.#configureProbe = undefined;
    this.#refusesUserControl = false;
    const { size } = this.#streams;
    for (const { key, startedAtMs } of this.#streams.values()) {
      // A stream that had just begun may have caused the crash.
      if (performance.now() - startedAtMs < PREVIEW_RETRY_MS) this.#retryLater(key);
    }
    this.#streams.clear();
    if (size > 0) this.#tell();
    this.#schedule();
  }

  #tell(): void {
    this.#guard(() => this.#options.sink.onStreams(this.current()));
  }

  #guard(action: () => void): void {
    try {
      action();
    } catch (error) {
      this.#log(`preview sink failed: ${error}`);
    }
  }
}

function isSameSource(a: PreviewSource, b: PreviewSource | undefined): boolean {
  return (
    a.key === b?.key && a.policyKey === b.policyKey && a.actorId === b.actorId && a.root === b.root
  );
}

const isSameBudget = (a: PreviewBudget, b: PreviewBudget) =>
  a.fps === b.fps && a.longEdgePx === b.longEdgePx;

const budgetFields = ({ fps, longEdgePx }: PreviewBudget) => ({
  max_fps: fps,
  max_long_edge_px: longEdgePx,
});
