import { randomBytes } from 'node:crypto';
import type { AgentActivity } from '../../computerActuator/agents.ts';
import { atMostIn, atMostInAnySecond } from '../../util/perSecond.ts';
import { utf8Length } from '../../util/utf8.ts';
import type { FrameRecord } from '../preview/frameRecords.ts';
import type { PreviewStream } from '../preview/previewStream.ts';
import { loopbackOnlySdp, noRawHostSdp } from './iceCandidates.ts';
import { LatestFrameMeta } from './latestFrameMeta.ts';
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
import { ViewerSession } from './viewerSession.ts';
import { ViewRefusal } from './viewRefusal.ts';

/** Panes of this machine and views elsewhere together. */
export const MAX_SESSIONS = 4;
/** Open panes renew more often than that. */
const SESSION_TTL_MS = 60_000;
/** A device that renews at the last moment isn't cut off. */
const REMOTE_GRACE_MS = 2000;
export const MAX_SDP_BYTES = 64 * 1024;
const TICK_MS = 1000;
const SESSION_ID = /^[0-9a-f]{32}$/;

export interface RtcSenderHooks {
  /** A viewer wants something of the agents. The root is that of a remote one, which may want less. */
  onControl: (message: ControlMessage, sessionId: string, root?: string) => void;
  /** Who watches now. */
  onDemand: (localViewers: number, remoteRoots: string[]) => void;
  /** Every stream should send a picture that stands alone. */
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
 * Decides who sees what of the agents at work, and for how long. The pictures come from the helper as they
 * are to be shown, and go on to the transport untouched.
 */
export class RtcSender {
  readonly #transport: RtcTransport;
  readonly #hooks: RtcSenderHooks;
  readonly #slotCount: number;
  /** In the order of their opening. */
  readonly #sessions = new Map<string, ViewerSession>();
  /** Sessions that the transport is still making, and whether each is for a device elsewhere. */
  readonly #opening = new Map<string, boolean>();
  #streams: readonly PreviewStream[] = [];
  #agents: readonly ViewedAgent[] = [];
  #isPaused = false;
  #isScreenLocked = false;
  readonly #latestMeta = new LatestFrameMeta();
  readonly #stats = new PreviewStats();
  /** Pictures that stand alone are large: one for each that is lost would keep a slow sidecar slow. */
  readonly #mayReplaceLost = atMostInAnySecond(1);
  /** A picture was lost, and its replacement hasn't been asked for yet. */
  #hasLost = false;
  /** A viewer may send nonsense as often as it likes, which would push all else out of the log. */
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

  /** For the pane of this machine, which answers the offer. */
  async open(): Promise<{ sessionId: string; type: 'offer'; sdp: string }> {
    const sessionId = randomBytes(16).toString('hex');
    const offer = await this.#inPlace(sessionId, false, () =>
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
    this.#makeRoomForPane();
    this.#add(new ViewerSession({ id: sessionId, mids, expiresAtMs: Date.now() + SESSION_TTL_MS }));
    this.#log(
      `preview session ${brief(sessionId)} offered (${kept} loopback candidates, ${dropped} dropped)`,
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
      // It would hold its place for nothing.
      this.close(sessionId);
      throw error;
    }
    this.#log(
      `preview session ${brief(sessionId)} answered (${kept} loopback candidates, ${dropped} dropped)`,
    );
  }

  /** False when the session is gone. */
  renew(sessionId: string): boolean {
    const session = this.#sessions.get(sessionId);
    if (!session || session.remote) return false;
    session.expiresAtMs = Date.now() + SESSION_TTL_MS;
    return true;
  }

  /** For a device elsewhere, whose right to it was checked. */
  async openRemote(
    request: RemoteOpenRequest,
  ): Promise<{ sdp: string; streams: RemoteStreamInfo[] }> {
    const { sessionId: id, root, deviceId, offerSdp, iceServers, deadlineMs } = request;
    if (!SESSION_ID.test(id) || this.hasSession(id) || this.#opening.has(id)) {
      throw new Error('INVALID_SESSION: bad or duplicate session id');
    }
    this.#requireRunningAgent(root);
    const answer = await this.#inPlace(id, true, () =>
      this.#transport.openRemote(id, offerSdp, iceServers, this.#slotCount),
    );
    const mids = answer.mids.slice(0, this.#slotCount);
    const { sdp, kept, dropped } = noRawHostSdp(answer.sdp);
    try {
      this.#requireRunningAgent(root);
      // A pane of this machine may have taken the place.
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
    const session = new ViewerSession({ id, mids, expiresAtMs, remote: { root, deviceId } });
    this.#add(session);
    this.#log(
      `remote view ${brief(id)} answered (${mids.length} slots, ${kept} candidates, ${dropped} raw host dropped)`,
    );
    const streams = this.#carried(session).map(({ stream, mid }) => ({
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

  /** Returns how many sessions the device had. */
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
      this.#log(`remote view ${brief(session.id)}: no running agent of its conversation left`);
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
      // A viewer that has missed a picture can't use the next ones.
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

  /** Asks for a whole picture now, or at a later tick if there was one just now. */
  #replaceLost(): void {
    this.#hasLost = !this.#mayReplaceLost();
    if (!this.#hasLost) this.#hooks.onNeedKeyframe();
  }

  /** Keeps a place for a session while the transport makes it. */
  async #inPlace<T>(sessionId: string, isRemote: boolean, make: () => Promise<T>): Promise<T> {
    const open = [...this.#sessions.values()].map(({ remote }) => remote !== undefined);
    const all = [...open, ...this.#opening.values()];
    // Only other panes can keep a pane of this machine out: views elsewhere make room for it.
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

  /** Ends a view elsewhere if all places are taken, one that never connected if there is one. */
  #makeRoomForPane(): void {
    if (this.#sessions.size < MAX_SESSIONS) return;
    const views = [...this.#sessions.values()].filter(({ remote }) => remote);
    const view = views.find(({ isOpen }) => !isOpen) ?? views[0];
    if (!view) return;
    this.#log(`remote view ${brief(view.id)} makes room for the pane of this machine`);
    this.close(view.id);
  }

  #requireRunningAgent(root: string): void {
    if (this.hasRunningAgent(root)) return;
    throw refusal('NO_STREAMS', 'no computer agent of that conversation is running');
  }

  #add(session: ViewerSession): void {
    this.#sessions.set(session.id, session);
    this.#timer ??= setInterval(() => this.#tick(), TICK_MS).unref();
    this.#tellDemand();
    this.#assign(session);
  }

  #drop(sessionId: string): void {
    this.#sessions.delete(sessionId);
    this.#log(`preview session ${brief(sessionId)} closed`);
    if (this.#sessions.size === 0) {
      clearInterval(this.#timer);
      this.#timer = undefined;
    }
    this.#tellDemand();
  }

  #tellDemand(): void {
    const sessions = [...this.#sessions.values()];
    const roots = new Set(sessions.flatMap(({ remote }) => (remote ? [remote.root] : [])));
    this.#hooks.onDemand(sessions.filter(({ remote }) => !remote).length, [...roots]);
  }

  #assign(session: ViewerSession): void {
    if (session.assign(this.#streams)) this.#hooks.onNeedKeyframe();
  }

  /** The session's streams, by its tracks. */
  #carried({ slots, mids }: ViewerSession): { stream: PreviewStream; mid: string }[] {
    return slots.flatMap(({ streamId }, index) => {
      const stream = this.#streams.find((stream) => stream.streamId === streamId);
      return stream ? [{ stream, mid: mids[index] ?? '' }] : [];
    });
  }

  #colorOf(actorId: string): number | undefined {
    return this.#agents.find(({ actor }) => actor.id === actorId)?.actor.colorIndex;
  }

  /** Tells where the picture lies and what it is. */
  #sendMeta(stream: PreviewStream, record: FrameRecord): void {
    const message = this.#latestMeta.note(stream, record, this.#colorOf(stream.actorId));
    if (!message) return;
    for (const session of this.#sessions.values()) {
      if (session.slotOf(stream.streamId) < 0 || session.isGated(stream)) continue;
      this.#send(session, message);
    }
  }

  #sendAgents(session: ViewerSession): void {
    this.#send(session, {
      v: PROTOCOL_V,
      t: 'agents',
      agents: this.#agents.filter(({ rootConversationId }) => session.mayKnow(rootConversationId)),
      paused: this.#isPaused,
      screenLocked: this.#isScreenLocked,
    });
  }

  #sendStreams(session: ViewerSession): void {
    const streams = this.#carried(session).map(({ stream, mid }) => {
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

  /** Whoever doesn't take messages yet is told all when they do. */
  #send({ id, isOpen }: ViewerSession, message: HostMessage): void {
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
    for (const { stream } of this.#carried(session)) {
      const latest = this.#latestMeta.of(stream.streamId);
      if (latest && !session.isGated(stream)) this.#send(session, latest);
    }
    this.#hooks.onNeedKeyframe();
  }

  #onMessage(sessionId: string, data: string): void {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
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

  #onKeyframeWish(session: ViewerSession, streamId: string): void {
    const stream = this.#carried(session).find(
      ({ stream }) => stream.streamId === streamId,
    )?.stream;
    if (!stream || session.isGated(stream) || !session.mayAskForKeyframe()) return;
    this.#hooks.onStreamKeyframe(streamId);
  }

  #tick(): void {
    if (this.#hasLost) this.#replaceLost();
    const now = Date.now();
    for (const { id, remote, expiresAtMs } of [...this.#sessions.values()]) {
      if (expiresAtMs > now) continue;
      this.#log(`preview session ${brief(id)} expired (${remote ? 'deadline' : 'no renew'})`);
      this.close(id);
    }
    if (this.#sessions.size > 0) void this.#logStats();
  }

  async #logStats(): Promise<void> {
    const stats = await this.#transport.stats();
    this.#log(this.#stats.takeLine([...this.#sessions.values()], this.#streams, stats));
  }
}

/** The pane of this machine gets nothing but the text. */
const refusal = (code: ViewRefusal['code'], text: string) =>
  new ViewRefusal(code, `${code}: ${text}`);

/** Enough to tell sessions apart. */
const brief = (sessionId: string) => sessionId.slice(0, 8);
