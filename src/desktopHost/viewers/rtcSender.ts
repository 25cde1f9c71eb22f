import { randomBytes } from 'node:crypto';
import type { AgentActivity } from '../../computerActuator/agents.ts';
import { atMostIn } from '../../util/rateLimits.ts';
import { utf8Length } from '../../util/utf8.ts';
import type { FrameRecord } from '../preview/frameRecords.ts';
import type { PreviewStream } from '../preview/previewStream.ts';
import { loopbackOnlySdp, noRawHostSdp } from './iceCandidates.ts';
import { LatestFrameMeta } from './latestFrameMeta.ts';
import { PreviewSession } from './previewSession.ts';
import { PreviewStats } from './previewStats.ts';
import type { IceServer, RtcTransport } from './rtcTransport.ts';
import {
  type ControlMessage,
  clampVideoSlots,
  encodeHostMessage,
  type HostMessage,
  PROTOCOL_V,
  parseViewerMessage,
  slotMid,
  type ViewedAgent,
  videoMids,
} from './viewerProtocol.ts';
import { ViewRefusal } from './viewRefusal.ts';

/** Most sessions at once, of Hub pages and remote devices together. */
export const MAX_SESSIONS = 4;
/** How long a Hub page's session lasts without being renewed. */
const SESSION_TTL_MS = 60_000;
/** How long a remote session outlives its deadline, as a device may renew it at the last moment. */
const REMOTE_GRACE_MS = 2000;
export const MAX_SDP_BYTES = 64 * 1024;
const TICK_MS = 1000;
const SESSION_ID = /^[0-9a-f]{32}$/;

export interface RtcSenderHooks {
  /** Gets a viewer's commands. `root` is the conversation of a remote device, which may do less. */
  onControl: (message: ControlMessage, sessionId: string, root?: string) => void;
  /** Hears of every change of the viewers. */
  onDemand: (localViewers: number, remoteRoots: string[]) => void;
  /** Every stream should send a keyframe. */
  onNeedKeyframe: () => void;
  onStreamKeyframe: (streamId: string) => void;
  log: (line: string) => void;
}

interface RtcSenderOptions {
  transport: RtcTransport;
  hooks: RtcSenderHooks;
  slots?: number;
}

interface RemoteOpenRequest {
  sessionId: string;
  root: string;
  deviceId: string;
  offerSdp: string;
  iceServers: IceServer[];
  deadlineMs: number;
}

interface RemoteStreamInfo {
  streamId: string;
  bundleId: string;
  windowId: number;
  mid: string;
}

/**
 * Decides which viewer gets which streams, and for how long. The frames come from the helper as viewers may
 * see them, and go to the transport unchanged.
 */
export class RtcSender {
  readonly #transport: RtcTransport;
  readonly #hooks: RtcSenderHooks;
  readonly #slotCount: number;
  /** Sessions by id, in the order of their opening. */
  readonly #sessions = new Map<string, PreviewSession>();
  /** Ids of sessions that the transport is still opening, and whether each is for a remote device. */
  readonly #opening = new Map<string, boolean>();
  #streams: readonly PreviewStream[] = [];
  #agents: readonly ViewedAgent[] = [];
  #isPaused = false;
  #isScreenLocked = false;
  readonly #latestMeta = new LatestFrameMeta();
  readonly #stats = new PreviewStats();
  /**
   * Keyframes were requested for lost frames since the last tick. They are large: one for every lost frame would keep a
   * slow sidecar slow.
   */
  #hasAsked = false;
  /** A frame was lost, and no keyframe has been requested since. */
  #hasLost = false;
  /** Invalid messages are logged once a minute, as a viewer can send any number of them. */
  readonly #mayLogRefusal = atMostIn(60_000, 1);
  #timer: NodeJS.Timeout | undefined;

  constructor({ transport, hooks, slots }: RtcSenderOptions) {
    this.#transport = transport;
    this.#hooks = hooks;
    this.#slotCount = clampVideoSlots(slots);
    transport.setEvents({
      onState: (id, state) => {
        if (state === 'failed' || state === 'closed') this.close(id);
      },
      onDcOpen: (id) => this.#onOpen(id),
      onDcMessage: (id, data) => this.#onMessage(id, data),
      onKeyframe: (id) => {
        if (this.#sessions.get(id)?.mayReportLoss()) hooks.onNeedKeyframe();
      },
      onReset: () => {
        for (const id of [...this.#sessions.keys()]) this.#drop(id);
      },
    });
  }

  /** Opens a session for a Hub page, which must answer the offer. */
  async open(): Promise<{ sessionId: string; type: 'offer'; sdp: string }> {
    const sessionId = randomBytes(16).toString('hex');
    const offer = await this.#withReservedPlace(sessionId, false, () =>
      this.#transport.openLocal(sessionId, this.#slotCount),
    );
    const { sdp, kept, dropped } = loopbackOnlySdp(offer);
    if (kept === 0) {
      this.#transport.close(sessionId);
      throw new Error('no loopback ICE candidate gathered');
    }
    const offered = videoMids(sdp).slice(0, this.#slotCount);
    const mids =
      offered.length > 0
        ? offered
        : Array.from({ length: this.#slotCount }, (_, slot) => slotMid(slot));
    this.#makeRoomForHubPage();
    this.#add(
      new PreviewSession({ id: sessionId, mids, expiresAtMs: Date.now() + SESSION_TTL_MS }),
    );
    this.#log(
      `preview session ${shortId(sessionId)} offered (${kept} loopback candidates, ${dropped} dropped)`,
    );
    return { sessionId, type: 'offer', sdp };
  }

  async answer(sessionId: string, answer: unknown): Promise<void> {
    const session = this.#sessions.get(sessionId);
    if (!session || session.remote) throw new Error('unknown preview session');
    if (typeof answer !== 'string' || utf8Length(answer) > MAX_SDP_BYTES) {
      throw new Error('bad answer');
    }
    const { sdp, kept, dropped } = loopbackOnlySdp(answer);
    try {
      if (kept === 0) throw new Error('the answer has no loopback ICE candidate');
      await this.#transport.answer(sessionId, sdp);
    } catch (error) {
      // The session would keep its place until it expires.
      this.close(sessionId);
      throw error;
    }
    this.#log(
      `preview session ${shortId(sessionId)} answered (${kept} loopback candidates, ${dropped} dropped)`,
    );
  }

  /** Extends a Hub page's session. Returns false if there is no such session. */
  renew(sessionId: string): boolean {
    const session = this.#sessions.get(sessionId);
    if (!session || session.remote) return false;
    session.expiresAtMs = Date.now() + SESSION_TTL_MS;
    return true;
  }

  /** Opens a session for a remote device. The caller has checked that the device may watch. */
  async openRemote(
    request: RemoteOpenRequest,
  ): Promise<{ sdp: string; streams: RemoteStreamInfo[] }> {
    const { sessionId: id, root, deviceId, offerSdp, iceServers, deadlineMs } = request;
    if (!SESSION_ID.test(id) || this.hasSession(id) || this.#opening.has(id)) {
      throw new Error('INVALID_SESSION: bad or duplicate session id');
    }
    this.#requireRunningAgent(root);
    const answer = await this.#withReservedPlace(id, true, () =>
      this.#transport.openRemote(id, offerSdp, iceServers, this.#slotCount),
    );
    const mids = answer.mids.slice(0, this.#slotCount);
    const { sdp, kept, dropped } = noRawHostSdp(answer.sdp);
    try {
      this.#requireRunningAgent(root);
      // A Hub page may have taken the place.
      this.#requirePlace(this.#sessions.size);
      if (deadlineMs <= Date.now()) {
        throw refusal('UNKNOWN_SESSION', 'the view expired while it opened');
      }
      if (mids.length === 0) throw refusal('INVALID_SDP', 'the offer has no H.264 receive slot');
      if (kept === 0) throw refusal('NO_STREAMS', 'no usable ICE candidate');
    } catch (error) {
      this.#transport.close(id);
      throw error;
    }
    const expiresAtMs = deadlineMs + REMOTE_GRACE_MS;
    const session = new PreviewSession({ id, mids, expiresAtMs, remote: { root, deviceId } });
    this.#add(session);
    this.#log(
      `remote view ${shortId(id)} answered (${mids.length} slots, ${kept} candidates, ${dropped} raw host dropped)`,
    );
    const streams = this.#carriedStreams(session).map(({ stream, mid }) => ({
      streamId: stream.streamId,
      bundleId: stream.bundleId,
      windowId: stream.window?.windowId ?? 0,
      mid,
    }));
    return { sdp, streams };
  }

  renewRemote(sessionId: string, deadlineMs: number): boolean {
    const session = this.#sessions.get(sessionId);
    if (!session?.remote) return false;
    session.expiresAtMs = deadlineMs + REMOTE_GRACE_MS;
    return true;
  }

  close(sessionId: string): void {
    if (!this.#sessions.has(sessionId)) return;
    this.#transport.close(sessionId);
    this.#drop(sessionId);
  }

  /** Closes all sessions of a remote device. Returns how many there were. */
  closeDevice(deviceId: string): number {
    const sessions = [...this.#sessions.values()].filter(
      ({ remote }) => remote?.deviceId === deviceId,
    );
    for (const { id } of sessions) this.close(id);
    return sessions.length;
  }

  closeAll(): void {
    for (const id of [...this.#sessions.keys()]) this.close(id);
  }

  hasSession(sessionId: string): boolean {
    return this.#sessions.has(sessionId);
  }

  hasRunningAgent(root: string): boolean {
    return (
      root !== '' &&
      this.#agents.some(
        ({ rootConversationId, stopped }) => rootConversationId === root && !stopped,
      )
    );
  }

  setAgents(agents: readonly ViewedAgent[], isPaused: boolean): void {
    this.#agents = agents;
    this.#isPaused = isPaused;
    for (const session of [...this.#sessions.values()]) {
      if (!session.remote || this.hasRunningAgent(session.remote.root)) {
        this.#sendAgents(session);
        continue;
      }
      this.#log(`remote view ${shortId(session.id)}: no running agent of its conversation left`);
      this.close(session.id);
    }
  }

  setScreenLocked(isLocked: boolean): void {
    if (isLocked === this.#isScreenLocked) return;
    this.#isScreenLocked = isLocked;
    for (const session of this.#sessions.values()) this.#sendAgents(session);
  }

  sendActivity(activity: AgentActivity): void {
    for (const session of this.#sessions.values()) {
      if (!session.mayKnow(activity.rootConversationId)) continue;
      this.#send(session, { v: PROTOCOL_V, t: 'activity', a: activity });
    }
  }

  setStreams(streams: readonly PreviewStream[]): void {
    this.#streams = streams;
    this.#latestMeta.keep(streams);
    for (const session of this.#sessions.values()) {
      this.#assign(session);
      this.#sendStreams(session);
    }
  }

  sendFrame(stream: PreviewStream, record: FrameRecord): void {
    this.#sendMeta(stream, record);
    const { tsMs, key, payload } = record;
    if (payload.length === 0) return;
    const taken: boolean[] = [];
    for (const session of this.#sessions.values()) {
      const index = session.slotOf(stream.streamId);
      const slot = session.slots[index];
      if (!slot) continue;
      // A viewer that has missed a frame can't decode the next ones until a keyframe.
      if (session.isGated(stream)) slot.awaitingKey = true;
      else if (key || !slot.awaitingKey) {
        const sample = { slot: index, tsMs, key, payload };
        const isTaken = this.#transport.sendSample(session.id, sample);
        slot.awaitingKey = !isTaken;
        taken.push(isTaken);
      }
    }
    if (taken.includes(true)) this.#stats.count(stream.streamId, payload.length);
    if (taken.includes(false)) this.#replaceLost();
  }

  #log(text: string): void {
    this.#hooks.log(`[DesktopHost] ${text}`);
  }

  /** Requests keyframes now, or at the next tick if some were requested since the last one. */
  #replaceLost(): void {
    this.#hasLost = this.#hasAsked;
    this.#hasAsked = true;
    if (!this.#hasLost) this.#hooks.onNeedKeyframe();
  }

  /** Reserves a place for a session while the transport opens it. */
  async #withReservedPlace<T>(
    sessionId: string,
    isRemote: boolean,
    make: () => Promise<T>,
  ): Promise<T> {
    const open = [...this.#sessions.values()].map(({ remote }) => remote !== undefined);
    const all = [...open, ...this.#opening.values()];
    // Only other Hub pages can keep a Hub page out: remote devices make room for it.
    const taken = isRemote ? all : all.filter((isRemote) => !isRemote);
    this.#requirePlace(taken.length);
    this.#opening.set(sessionId, isRemote);
    try {
      return await make();
    } finally {
      this.#opening.delete(sessionId);
    }
  }

  #requirePlace(taken: number): void {
    if (taken < MAX_SESSIONS) return;
    throw refusal('VIEWER_LIMIT', `at most ${MAX_SESSIONS} preview sessions`);
  }

  /** Closes a remote session if all places are taken, if possible one that never connected. */
  #makeRoomForHubPage(): void {
    if (this.#sessions.size < MAX_SESSIONS) return;
    const views = [...this.#sessions.values()].filter(({ remote }) => remote);
    const view = views.find(({ isOpen }) => !isOpen) ?? views[0];
    if (!view) return;
    this.#log(`remote view ${shortId(view.id)} makes room for a Hub page`);
    this.close(view.id);
  }

  #requireRunningAgent(root: string): void {
    if (this.hasRunningAgent(root)) return;
    throw refusal('NO_STREAMS', 'no computer agent of that conversation is running');
  }

  #add(session: PreviewSession): void {
    this.#sessions.set(session.id, session);
    this.#timer ??= setInterval(() => this.#tick(), TICK_MS).unref();
    this.#tellDemand();
    this.#assign(session);
  }

  #drop(sessionId: string): void {
    this.#sessions.delete(sessionId);
    this.#log(`preview session ${shortId(sessionId)} closed`);
    if (this.#sessions.size === 0) {
      clearInterval(this.#timer);
      this.#timer = undefined;
      this.#hasAsked = false;
    }
    this.#tellDemand();
  }

  #tellDemand(): void {
    const sessions = [...this.#sessions.values()];
    const roots = new Set(sessions.flatMap(({ remote }) => (remote ? [remote.root] : [])));
    this.#hooks.onDemand(sessions.filter(({ remote }) => !remote).length, [...roots]);
  }

  #assign(session: PreviewSession): void {
    if (session.assign(this.#streams)) this.#hooks.onNeedKeyframe();
  }

  /** The streams that the session's video tracks carry, each with the track's name. */
  #carriedStreams({ slots, mids }: PreviewSession): { stream: PreviewStream; mid: string }[] {
    return slots.flatMap(({ streamId }, index) => {
      const stream = this.#streams.find((stream) => stream.streamId === streamId);
      return stream ? [{ stream, mid: mids[index] ?? '' }] : [];
    });
  }

  #colorOf(actorId: string): number | undefined {
    return this.#agents.find(({ actor }) => actor.id === actorId)?.actor.colorIndex;
  }

  /** Tells viewers where on the screen a frame's window lies, and whether the frame is redacted. */
  #sendMeta(stream: PreviewStream, record: FrameRecord): void {
    const message = this.#latestMeta.note(stream, record, this.#colorOf(stream.actorId));
    if (!message) return;
    for (const session of this.#sessions.values()) {
      if (session.slotOf(stream.streamId) < 0 || session.isGated(stream)) continue;
      this.#send(session, message);
    }
  }

  #sendAgents(session: PreviewSession): void {
    this.#send(session, {
      v: PROTOCOL_V,
      t: 'agents',
      agents: this.#agents.filter(({ rootConversationId }) => session.mayKnow(rootConversationId)),
      paused: this.#isPaused,
      screenLocked: this.#isScreenLocked,
    });
  }

  #sendStreams(session: PreviewSession): void {
    const streams = this.#carriedStreams(session).map(({ stream, mid }) => {
      const { streamId, appId, bundleId, state, redactReason } = stream;
      const colorIndex = this.#colorOf(stream.actorId);
      return {
        streamId,
        mid,
        appId,
        bundleId,
        state,
        ...(colorIndex !== undefined && { colorIndex }),
        ...(redactReason && { redactReason }),
      };
    });
    this.#send(session, { v: PROTOCOL_V, t: 'streams', streams });
  }

  /** Skips a viewer whose data channel isn't open yet. It is told everything once that opens. */
  #send({ id, isOpen }: PreviewSession, message: HostMessage): void {
    if (!isOpen) return;
    const text = encodeHostMessage(message);
    if (text) this.#transport.dcSend(id, text);
    else this.#log(`dropped an oversized ${message.t} message`);
  }

  #onOpen(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    session.isOpen = true;
    this.#sendAgents(session);
    this.#sendStreams(session);
    for (const { stream } of this.#carriedStreams(session)) {
      const latest = this.#latestMeta.of(stream.streamId);
      if (latest && !session.isGated(stream)) this.#send(session, latest);
    }
    this.#hooks.onNeedKeyframe();
  }

  #onMessage(sessionId: string, data: string): void {
    const session = this.#sessions.get(sessionId);
    if (!session?.mayRead(data)) return;
    const message = parseViewerMessage(data);
    if (!message) {
      if (this.#mayLogRefusal()) this.#log('dropped a viewer message (not allowed)');
      return;
    }
    if (message.t === 'keyframe') return this.#onKeyframeWish(session, message.streamId);
    const isStop = message.t === 'stopAgent' || message.t === 'stopAll';
    if (!isStop && !session.mayControl()) return;
    this.#hooks.onControl(message, sessionId, session.remote?.root);
  }

  #onKeyframeWish(session: PreviewSession, streamId: string): void {
    const stream = this.#carriedStreams(session).find(
      ({ stream }) => stream.streamId === streamId,
    )?.stream;
    if (!stream || session.isGated(stream) || !session.mayAskForKeyframe()) return;
    this.#hooks.onStreamKeyframe(streamId);
  }

  #tick(): void {
    this.#hasAsked = false;
    if (this.#hasLost) this.#replaceLost();
    for (const { id, expiry } of [...this.#sessions.values()]) {
      if (!expiry) continue;
      this.#log(`preview session ${shortId(id)} expired (${expiry})`);
      this.close(id);
    }
    if (this.#sessions.size > 0) void this.#logStats();
  }

  async #logStats(): Promise<void> {
    const stats = await this.#transport.stats();
    this.#log(this.#stats.takeLine([...this.#sessions.values()], this.#streams, stats));
  }
}

/** Repeats the code in the text, as a Hub page gets the text alone. */
const refusal = (code: ViewRefusal['code'], text: string) =>
  new ViewRefusal(code, `${code}: ${text}`);

/** Enough of an id to tell sessions apart in the log. */
const shortId = (sessionId: string) => sessionId.slice(0, 8);
