import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { within } from '../../util/within.ts';
import { frameSessionsOf } from '../frameSessions.ts';
import { GuestParts } from '../guestParts.ts';
import { hasLiveFrames } from '../liveFrames.ts';
import {
  EXTENSION_REFUSAL,
  type FrameFence,
  NO_FENCE,
  PDF_UNMASK_FENCE,
} from './extensionFrames.ts';
import {
  EMPTY_FRAME_TREE,
  FrameListing,
  type GuestFrameTree,
  isExtensionNode,
  isNodeIdp,
} from './frameListing.ts';
import {
  buildFrameGuardPrelude,
  extractFrameOrigin,
  isOpaqueOrigin,
  isProtectedIdpFrameUrl,
  normalizeExpectedOrigin,
  parseFrameBridgeOptions,
} from './framePolicy.ts';
import { collectTree, findFrameChain, type StitchedFrameNode } from './frameTree.ts';
import { documentLeftError, FrameWorlds, requireMark } from './frameWorlds.ts';

/** How long the agent's code may run in a frame, and how long a listing may take. */
const FRAME_EVAL_TIMEOUT_MS = 30_000;
/** How long a frame of another process may take to answer before it counts as missing. */
const FRAME_ANSWER_LIMIT_MS = 1_500;
const NO_DEBUGGER = 'ISOLATED_WORLD_UNAVAILABLE: Guest debugger unavailable';

/** Lists a guest's frames and runs an agent's code in them, also in frames of other sites. */
export class GuestFrameBridgeController {
  readonly #worlds = new GuestParts((guest) => new FrameWorlds(frameSessionsOf(guest)));
  readonly #evaluationTimeoutMs: number;
  readonly #answerLimitMs: number;

  constructor({
    evaluationTimeoutMs = FRAME_EVAL_TIMEOUT_MS,
    answerLimitMs = FRAME_ANSWER_LIMIT_MS,
  } = {}) {
    this.#evaluationTimeoutMs = evaluationTimeoutMs;
    this.#answerLimitMs = answerLimitMs;
  }

  async listFrames(guest: WebContents, options?: unknown): Promise<GuestFrameTree> {
    const listing = this.#listFrames(guest, fenceFor(options));
    return (await within(this.#evaluationTimeoutMs, listing)) ?? EMPTY_FRAME_TREE;
  }

  async #listFrames(guest: WebContents, fence: FrameFence): Promise<GuestFrameTree> {
    if (whyClosed(guest, fence)) return EMPTY_FRAME_TREE;
    const sessions = frameSessionsOf(guest);
    const main =
      (await sessions.attach()) && (await collectTree(guest, sessions, this.#answerLimitMs));
    if (!main || isNodeIdp(main) || isExtensionNode(main, fence)) {
      return EMPTY_FRAME_TREE;
    }
    const mainOrigin =
      extractFrameOrigin(main.securityOrigin, main.url) ||
      extractFrameOrigin(guest.mainFrame.origin, guest.getURL());
    return new FrameListing(sessions, this.#worlds.of(guest), fence).list(main, mainOrigin);
  }

  /**
   * Resolves with the value of the code, which may be a promise. Messages of refusals begin with a code in
   * capitals.
   */
  async executeInFrameIsolatedWorld(
    guest: WebContents,
    frameId: unknown,
    code: unknown,
    expectedOrigin?: unknown,
    options?: unknown,
  ): Promise<unknown> {
    if (typeof frameId !== 'string' || !frameId.trim()) {
      throw new Error('frameId must be a non-empty string');
    }
    if (typeof code !== 'string') throw new Error('code must be a string');
    const origin = normalizeExpectedOrigin(expectedOrigin);
    const evaluation = this.#evaluate(guest, code, { frameId, origin, fence: fenceFor(options) });
    const limit = this.#evaluationTimeoutMs;
    const reply = await within(limit, evaluation);
    if (!reply) {
      throw new Error(`FRAME_EVAL_TIMEOUT: Frame ${frameId} did not finish within ${limit}ms`);
    }
    if (reply.exceptionDetails) throw new Error(messageOf(reply.exceptionDetails));
    return reply.result.value;
  }

  async #evaluate(
    guest: WebContents,
    code: string,
    wanted: Wanted,
  ): Promise<Protocol.Runtime.EvaluateResponse> {
    requireOpen(guest, wanted.fence);
    const sessions = frameSessionsOf(guest);
    if (!(await sessions.attach())) throw new Error(NO_DEBUGGER);
    const guarded = buildFrameGuardPrelude(wanted.origin) + code;
    return this.#worlds.of(guest).withWorld(wanted.frameId, {
      // The code may have had effects before its world went away.
      isRepeatable: false,
      findPlace: async () => {
        requireOpen(guest, wanted.fence);
        const main = await collectTree(guest, sessions, this.#answerLimitMs);
        if (!main) throw new Error(NO_DEBUGGER);
        const chain = findFrameChain(main, wanted.frameId);
        const { execSid: sessionId, loaderId } = requireFrame(chain, wanted);
        return { sessionId, loaderId };
      },
      run: async (sessionId, contextId, mark) => {
        const reply = await sessions.send(sessionId, 'Runtime.evaluate', {
          expression: requireMark(mark) + guarded,
          contextId,
          returnByValue: true,
          awaitPromise: true,
          userGesture: false,
        });
        if (reply.exceptionDetails?.exception?.value === mark) throw documentLeftError();
        return reply;
      },
    });
  }
}

export const guestFrameBridge = new GuestFrameBridgeController();

const fenceFor = (options: unknown): FrameFence =>
  parseFrameBridgeOptions(options) ? PDF_UNMASK_FENCE : NO_FENCE;

/** The reason why no frame of the guest may be listed or entered now. */
function whyClosed(guest: WebContents, fence: FrameFence): string | undefined {
  const unavailable = 'IDP_BLOCKED: Guest unavailable or on protected IdP';
  if (!hasLiveFrames(guest)) return unavailable;
  const { url, origin } = guest.mainFrame;
  const addresses = [guest.getURL(), url, origin];
  if (addresses.some(isProtectedIdpFrameUrl)) return unavailable;
  return addresses.some(fence.isExtensionUrl) ? EXTENSION_REFUSAL : undefined;
}

function requireOpen(guest: WebContents, fence: FrameFence): void {
  const reason = whyClosed(guest, fence);
  if (reason) throw new Error(reason);
}

interface Wanted {
  frameId: string;
  origin: string | undefined;
  fence: FrameFence;
}

/** Returns the last frame of the chain, or throws if it or any frame around it may not be entered. */
function requireFrame(
  chain: StitchedFrameNode[],
  { frameId, origin, fence }: Wanted,
): StitchedFrameNode {
  const frame = chain.at(-1);
  if (!frame) throw new Error(`FRAME_NOT_FOUND: Subframe ${frameId} is detached`);
  if (chain.some(isNodeIdp)) throw new Error('IDP_BLOCKED: Protected Identity Provider frame');
  if (chain.some((node) => isExtensionNode(node, fence))) throw new Error(EXTENSION_REFUSAL);
  const { securityOrigin, url } = frame;
  const current =
    extractFrameOrigin(securityOrigin, url) || (isOpaqueOrigin(securityOrigin) ? 'null' : '');
  if (origin !== undefined && current !== origin) {
    throw new Error('FRAME_ORIGIN_CHANGED: Frame origin no longer matches the expected origin');
  }
  return frame;
}

/** The message of a value that the agent's code has thrown. */
function messageOf({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  const { description, value } = exception ?? {};
  const shown = description || (value === undefined || value === null ? '' : String(value));
  return shown || text || 'Frame isolated world evaluation failed';
}
