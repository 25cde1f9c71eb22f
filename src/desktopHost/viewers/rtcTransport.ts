import { isRecord } from '../../util/isRecord.ts';
import { DesktopHelper } from '../helper/desktopHelper.ts';
import type { HelperProgram } from '../helper/helperChild.ts';
import { numberOf, textOf } from '../helper/helperValues.ts';
import { encodeFrameRecord } from '../preview/frameRecords.ts';

const OPEN_TIMEOUT_MS = 15_000;
const TIMEOUT_MS = 5000;
const STATES = ['connecting', 'connected', 'disconnected', 'failed', 'closed'] as const;
const PAIRS = ['loopback', 'non_loopback', 'relay'] as const;

export interface RtcTransportEvents {
  onState: (sessionId: string, state: (typeof STATES)[number]) => void;
  onDcOpen: (sessionId: string) => void;
  onDcMessage: (sessionId: string, data: string) => void;
  /** The viewer has lost frames and needs a keyframe. */
  onKeyframe: (sessionId: string, slot: number) => void;
  /** The sidecar has ended, and all sessions with it. */
  onReset: () => void;
}

export interface IceServer {
  urls: string[];
  username: string;
  credential: string;
}

export interface RtcSessionStats {
  sessionId: string;
  state: string;
  /** Kind of network route that the media takes; never an address. */
  pair: (typeof PAIRS)[number] | 'none';
  bytesSent: number;
}

export interface RtcSample {
  slot: number;
  tsMs: number;
  key: boolean;
  payload: Uint8Array;
}

/** Sends media and messages to viewers. Who may see what is decided by its caller. */
export type RtcTransport = Pick<SidecarRtcTransport, keyof SidecarRtcTransport>;

/** Leaves the WebRTC connections to a program of their own: viewers can crash no more than that. */
export class SidecarRtcTransport {
  readonly #sidecar: DesktopHelper;

  constructor({ log, ...program }: HelperProgram & { log: (line: string) => void }) {
    this.#sidecar = new DesktopHelper({
      ...program,
      mediaOut: true,
      isParallel: true,
      name: 'DesktopRtc',
      log,
    });
  }

  setEvents(events: RtcTransportEvents): void {
    const sidecar = this.#sidecar;
    sidecar.onExit(() => events.onReset());
    sidecar.onEvent('state', ({ session_id, state }) => {
      const known = STATES.find((name) => name === state);
      if (known) events.onState(textOf(session_id), known);
    });
    sidecar.onEvent('dc_open', ({ session_id }) => events.onDcOpen(textOf(session_id)));
    sidecar.onEvent('dc_message', ({ session_id, data }) => {
      if (typeof data === 'string') events.onDcMessage(textOf(session_id), data);
    });
    sidecar.onEvent('keyframe', ({ session_id, slot }) => {
      if (Number.isInteger(slot)) events.onKeyframe(textOf(session_id), slot as number);
    });
  }

  /**
   * Resolves with an offer that already has all its ICE candidates. If the program couldn't be started, the
   * error has the code `SPAWN_FAILED`.
   */
  async openLocal(sessionId: string, slots: number): Promise<string> {
    const fields = { session_id: sessionId, profile: 'local', slots };
    const reply = await this.#sidecar.call('open', fields, OPEN_TIMEOUT_MS);
    const { ok, type, sdp, error, not_started } = reply;
    if (ok === true && type === 'offer' && typeof sdp === 'string') return sdp;
    this.close(sessionId);
    const failure = new Error(`desktop rtc open failed: ${textOf(error) || 'no offer'}`);
    throw not_started ? Object.assign(failure, { code: 'SPAWN_FAILED' }) : failure;
  }

  async answer(sessionId: string, sdp: string): Promise<void> {
    const fields = { session_id: sessionId, sdp };
    const { ok, error } = await this.#sidecar.call('answer', fields, TIMEOUT_MS);
    if (ok !== true) throw new Error(`desktop rtc answer failed: ${textOf(error)}`);
  }

  /** Resolves with the answer to a viewer's offer, and the names of the tracks in it. */
  async openRemote(
    sessionId: string,
    offerSdp: string,
    iceServers: readonly IceServer[],
    slots: number,
  ): Promise<{ sdp: string; mids: string[] }> {
    const reply = await this.#sidecar.call(
      'open',
      {
        session_id: sessionId,
        profile: 'remote',
        slots,
        offer_sdp: offerSdp,
        ice_servers: iceServers,
      },
      OPEN_TIMEOUT_MS,
    );
    const { ok, type, sdp, mids, error } = reply;
    const isComplete = typeof sdp === 'string' && Array.isArray(mids);
    if (ok === true && type === 'answer' && isComplete && mids.every(isText)) return { sdp, mids };
    // The sidecar may have opened the session halfway before the offer failed.
    this.close(sessionId);
    throw new Error(textOf(error) || 'desktop rtc open failed: no answer');
  }

  close(sessionId: string): void {
    if (!this.#sidecar.running) return;
    void this.#sidecar.call('close', { session_id: sessionId }, TIMEOUT_MS);
  }

  dcSend(sessionId: string, data: string): void {
    this.#sidecar.notify('dc_send', { session_id: sessionId, data });
  }

  /** Returns false if the sample was dropped, as it is if the sidecar reads too slowly. */
  sendSample(sessionId: string, { slot, tsMs, key, payload }: RtcSample): boolean {
    const header = { session_id: sessionId, slot, ts_ms: tsMs, key };
    return this.#sidecar.writeMedia(encodeFrameRecord(header, payload));
  }

  async stats(): Promise<RtcSessionStats[]> {
    if (!this.#sidecar.running) return [];
    const { sessions } = await this.#sidecar.call('stats', {}, TIMEOUT_MS);
    if (!Array.isArray(sessions)) return [];
    return sessions.filter(isRecord).map(({ session_id, state, pair, bytes_sent }) => ({
      sessionId: textOf(session_id),
      state: textOf(state),
      pair: PAIRS.find((name) => name === pair) ?? 'none',
      bytesSent: numberOf(bytes_sent),
    }));
  }

  stop(): void {
    this.#sidecar.stop();
  }
}

const isText = (value: unknown): value is string => typeof value === 'string';
