import { createHash } from 'node:crypto';
import { create, type MessageInitShape } from '@bufbuild/protobuf';
import type { ActuatorClient } from '../../actuator/client.ts';
import type {
  ActuatorHandler,
  HelloResult,
  IncomingRequest,
  Registration,
  RequestContext,
} from '../../actuator/contract.ts';
import {
  type ComputerViewerClose,
  ComputerViewerHelloSchema,
  type ComputerViewerOffer,
  type ComputerViewerRenew,
  type ComputerViewerRequest,
  ComputerViewerRequestSchema,
  ComputerViewerResultSchema,
} from '../../actuator/proto/gen/computer_viewer_pb.js';
import { atMostIn } from '../../util/rateLimits.ts';
import { unexpected } from '../../util/unexpected.ts';
import { utf8Length } from '../../util/utf8.ts';
import type { DesktopHelper } from '../helper/desktopHelper.ts';
import { textOf } from '../helper/helperValues.ts';
import { firstCodePoints, logLabel, plainText } from './deviceLabel.ts';
import { sdpFingerprint, verifyDeviceProof } from './deviceProof.ts';
import { NonceCache } from './nonceCache.ts';
import type { PairingStore } from './pairingStore.ts';
import { MAX_SDP_BYTES, MAX_SESSIONS, type RtcSender } from './rtcSender.ts';
import { ViewRefusal } from './viewRefusal.ts';

/** A little longer than the minute after which the helper itself takes silence for a no. */
const PAIRING_PROMPT_TIMEOUT_MS = 65_000;
const MAX_DESKTOP_LABEL = 64;
/** Limits of an offer's ICE servers: each address is work for the sidecar, which serves all viewers. */
const MAX_ICE_SERVERS = 16;
const MAX_ICE_SERVER_URLS = 8;
/** Devices can send requests without end, which would push the lines about pairings out of the log. */
const MAX_LOGGED_REQUESTS_PER_MINUTE = 20;
const SESSION_ID = /^[\w-]{16,128}$/;
/** Reasons for which the helper couldn't ask the user now. The device may try again. */
const PASSING_REASON = /^(busy|rate_limited|agent_active)\b/;

type Result = MessageInitShape<typeof ComputerViewerResultSchema>;

interface ComputerViewerOptions {
  client: ActuatorClient;
  /** The id by which language servers know this desktop. */
  actuatorId: string;
  /** Name of this computer on the devices. */
  desktopLabel: string;
  sender: RtcSender;
  pairings: PairingStore;
  /** Shows the pairing prompt. */
  helper: Pick<DesktopHelper, 'call'>;
  log: (line: string) => void;
}

/**
 * Lets remote devices watch the agents of one conversation. Their requests come through the language server,
 * which isn't trusted to say who sent them: each device signs its offers, and the user must have paired it.
 */
export class ComputerViewerHandler
  implements
    ActuatorHandler<
      typeof ComputerViewerHelloSchema,
      typeof ComputerViewerRequestSchema,
      typeof ComputerViewerResultSchema
    >
{
  readonly actuatorType = 'computer_viewer';
  readonly actuatorTypeVersion = 1;
  readonly actuatorId: string;
  readonly schemas = {
    hello: ComputerViewerHelloSchema,
    request: ComputerViewerRequestSchema,
    result: ComputerViewerResultSchema,
  };

  readonly #options: ComputerViewerOptions;
  readonly #registration: Registration;
  readonly #nonces = new NonceCache();
  /** Offers that have no answer yet, by their session ids. */
  readonly #offers = new Map<string, { isClosed: boolean }>();
  readonly #mayLogRequest = atMostIn(60_000, MAX_LOGGED_REQUESTS_PER_MINUTE);
  /** The pairing prompt that the user sees now. */
  #prompt: { deviceId: string; offers: number; answer: Promise<void> } | undefined;

  constructor(options: ComputerViewerOptions) {
    this.#options = options;
    this.actuatorId = options.actuatorId;
    this.#registration = options.client.register(this);
  }

  hello(): HelloResult<typeof ComputerViewerHelloSchema> {
    const hello = create(ComputerViewerHelloSchema, {
      maxSessions: MAX_SESSIONS,
      videoCodecs: ['H264'],
      desktopLabel: firstCodePoints(this.#options.desktopLabel, MAX_DESKTOP_LABEL),
    });
    return { hello, conversationIds: [] };
  }

  /** Answers with a result also if it refuses the request, as devices understand nothing else. */
  async onRequest(
    { payload }: IncomingRequest<typeof ComputerViewerRequestSchema>,
    context: RequestContext<typeof ComputerViewerResultSchema>,
  ): Promise<void> {
    const result = await this.#answer(payload).catch(refusalResult);
    const { status } = await context.fulfill(create(ComputerViewerResultSchema, result));
    // The device can't connect without the answer.
    if (result.answerSdp && status !== 'delivered') {
      this.#options.sender.close(viewId(payload.sessionId));
    }
  }

  /** Unpairs a device and closes its views. Returns whether it was paired or had a view. */
  revokeDevice(deviceId: string): boolean {
    const { sender, pairings, log } = this.#options;
    const views = sender.closeDevice(deviceId);
    const isKnown = pairings.revoke(deviceId) || views > 0;
    if (isKnown) log(`[DesktopHost] revoked ${fingerprintShort(deviceId)} (${views} views closed)`);
    return isKnown;
  }

  dispose(): Promise<void> {
    return this.#registration.unsubscribe();
  }

  async #answer({ sessionId, op }: ComputerViewerRequest): Promise<Result> {
    if (!SESSION_ID.test(sessionId)) throw new ViewRefusal('UNKNOWN_SESSION', 'bad session id');
    const id = viewId(sessionId);
    switch (op.case) {
      case 'offer':
        return this.#offer(id, op.value);
      case 'renew':
        return this.#renew(id, op.value);
      case 'close':
        return this.#close(id, op.value);
      default:
        throw new ViewRefusal('INVALID_SDP', 'empty viewer request');
    }
  }

  async #offer(id: string, offer: ComputerViewerOffer): Promise<Result> {
    const { sender, pairings } = this.#options;
    if (this.#offers.has(id) || sender.hasSession(id)) {
      throw new ViewRefusal('UNKNOWN_SESSION', 'duplicate session id');
    }
    const state = { isClosed: false };
    this.#offers.set(id, state);
    try {
      const deviceId = await this.#admit(offer);
      const result = await this.#open(id, deviceId, offer);
      // The view may have been closed, and the device unpaired, while the view opened.
      if (!state.isClosed && pairings.isPaired(deviceId)) return result;
      sender.close(id);
      throw new ViewRefusal('UNKNOWN_SESSION', 'closed while opening');
    } finally {
      this.#offers.delete(id);
    }
  }

  /** Resolves with the device's id if it may watch that conversation. Asks the user last. */
  async #admit(offer: ComputerViewerOffer): Promise<string> {
    const { sdp, iceServers, rootConversationId: root, device } = offer;
    const deadlineMs = Number(offer.expiresUnixMs);
    if (deadlineMs <= Date.now()) {
      throw new ViewRefusal('INVALID_SDP', 'the view has already expired');
    }
    if (!sdp || utf8Length(sdp) > MAX_SDP_BYTES) {
      throw new ViewRefusal('INVALID_SDP', 'missing or oversized SDP');
    }
    const hasManyUrls = iceServers.some(({ urls }) => urls.length > MAX_ICE_SERVER_URLS);
    if (iceServers.length > MAX_ICE_SERVERS || hasManyUrls) {
      throw new ViewRefusal('INVALID_SDP', 'too many ICE servers');
    }
    const fingerprint = sdpFingerprint(sdp);
    if (!fingerprint) {
      const text = 'the offer must carry exactly one sha-256 a=fingerprint';
      throw new ViewRefusal('INVALID_SDP', text);
    }
    if (!root) throw new ViewRefusal('NO_STREAMS', 'no root conversation');
    const proof = verifyDeviceProof(device, root, fingerprint);
    if (!proof.ok) {
      this.#logRequest(`remote view refused: ${proof.error}`);
      throw new ViewRefusal('INVALID_DEVICE', proof.error);
    }
    if (!this.#nonces.use(device!.nonce, deadlineMs)) {
      throw new ViewRefusal('INVALID_DEVICE', 'replayed device proof');
    }
    if (!this.#options.sender.hasRunningAgent(root)) {
      throw new ViewRefusal('NO_STREAMS', 'no computer agent of that conversation is running');
    }
    if (!this.#options.pairings.isPaired(proof.deviceId)) {
      await this.#pair(proof.deviceId, proof.label);
      if (deadlineMs <= Date.now()) {
        throw new ViewRefusal('UNKNOWN_SESSION', 'the view expired during pairing');
      }
    }
    return proof.deviceId;
  }

  async #open(sessionId: string, deviceId: string, offer: ComputerViewerOffer): Promise<Result> {
    const request = {
      sessionId,
      deviceId,
      root: offer.rootConversationId,
      offerSdp: offer.sdp,
      iceServers: offer.iceServers.map(({ urls, username, credential }) => ({
        urls,
        username,
        credential,
      })),
      deadlineMs: Number(offer.expiresUnixMs),
    };
    try {
      const { sdp: answerSdp, streams } = await this.#options.sender.openRemote(request);
      return { answerSdp, streams };
    } catch (error) {
      if (error instanceof ViewRefusal) throw error;
      throw new ViewRefusal('INVALID_SDP', (error as Error).message);
    }
  }

  #renew(id: string, { expiresUnixMs }: ComputerViewerRenew): Result {
    const { sender } = this.#options;
    if (!sender.hasSession(id)) throw new ViewRefusal('UNKNOWN_SESSION', 'no such view');
    const deadlineMs = Number(expiresUnixMs);
    if (deadlineMs <= Date.now()) {
      throw new ViewRefusal('INVALID_SDP', 'invalid or expired renew deadline');
    }
    sender.renewRemote(id, deadlineMs);
    return {};
  }

  #close(id: string, { reason }: ComputerViewerClose): Result {
    const why = plainText(reason) || 'no reason';
    this.#logRequest(`remote view ${id.slice(0, 8)} closed by the LS (${why})`);
    const offer = this.#offers.get(id);
    if (offer) offer.isClosed = true;
    this.#options.sender.close(id);
    return {};
  }

  /** Asks the user to pair a device, one at a time. Its further offers wait for the same answer. */
  #pair(deviceId: string, label: string): Promise<void> {
    this.#prompt ??= {
      deviceId,
      offers: 0,
      answer: this.#askUser(deviceId, label).finally(() => {
        this.#prompt = undefined;
      }),
    };
    const prompt = this.#prompt;
    // No more offers wait than sessions could be open.
    if (prompt.deviceId !== deviceId || ++prompt.offers > MAX_SESSIONS) {
      throw new ViewRefusal('PAIRING_PENDING', 'busy: another pairing prompt is open');
    }
    return prompt.answer;
  }

  async #askUser(deviceId: string, label: string): Promise<void> {
    const { helper, pairings, log } = this.#options;
    const fingerprint = fingerprintShort(deviceId);
    const { ok, allowed, reason } = await helper.call(
      'pairing_prompt',
      { device_id: deviceId, device_label: label, fingerprint_short: fingerprint },
      PAIRING_PROMPT_TIMEOUT_MS,
    );
    if (ok === true && allowed === true) {
      pairings.pair(deviceId, label);
      log(`[DesktopHost] paired ${fingerprint} (${logLabel(label)})`);
      return;
    }
    const why = textOf(reason);
    this.#logRequest(`pairing denied for ${fingerprint} (${logLabel(why || 'no answer')})`);
    const code = PASSING_REASON.test(why) ? 'PAIRING_PENDING' : 'PAIRING_DENIED';
    throw new ViewRefusal(code, why || 'the user did not allow it');
  }

  #logRequest(text: string): void {
    if (this.#mayLogRequest()) this.#options.log(`[DesktopHost] ${text}`);
  }
}

/** The sender's id for a session id of the language server. */
const viewId = (sessionId: string) =>
  createHash('sha256').update(sessionId).digest('hex').slice(0, 32);

/** The beginning of the device's id, as the user can compare it with the one that the device shows. */
const fingerprintShort = (deviceId: string) =>
  deviceId.slice(0, 16).toUpperCase().match(/../g)?.join(':') ?? '';

function refusalResult(error: unknown): Result {
  if (error instanceof ViewRefusal) return { errorCode: error.code, error: error.message };
  unexpected(error);
  return { errorCode: 'INVALID_SDP', error: `viewer request failed: ${error}` };
}
