/**
 * Frames of other sites live in processes of their own, which the protocol session of their page
 * doesn't reach. Each has a session below that one, which all who work on the guest share.
 */
import { EventEmitter } from 'node:events';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { Debugger, WebContents } from 'electron';
import { GuestParts } from './guestParts.ts';
import { ensureGuestDebuggerAttached } from './sharedDebugger.ts';

const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };

export interface FrameSession {
  readonly sessionId: string;
  /** The frame's own id as well. */
  readonly targetId: string;
  /** "" stands for the guest's own. */
  readonly parentSessionId: string;
  /** Settles when the frames within this one are reached too. Never rejects. */
  readonly ready: Promise<unknown>;
}

type Commands = ProtocolMapping.Commands;

const goneError = () => new Error('Inspected target navigated or closed');

interface TargetEvent {
  sessionId: string;
  targetInfo: { type: string; targetId: string };
  waitingForDebugger: boolean;
}

export class FrameSessions extends EventEmitter<Record<'attached' | 'detached', [FrameSession]>> {
  readonly #guest: WebContents;
  readonly #connection: Debugger;
  readonly #sessions = new Map<string, FrameSession>();
  /** Without a process, and so without an answer to anything. The next load brings them back. */
  readonly #crashed = new Map<string, FrameSession>();
  /** Fails each wait for an answer, by the ids of the sessions that it may come from. */
  readonly #underWay = new Map<string, Set<(error: Error) => void>>();
  #following: Promise<boolean> | undefined;

  constructor(guest: WebContents) {
    super();
    this.#guest = guest;
    this.#connection = guest.debugger;
    this.#connection.on('message', (_event, method, params, sessionId = '') => {
      if (method === 'Target.attachedToTarget') this.#attached(params, sessionId);
      else if (method === 'Target.detachedFromTarget') this.#detached(params.sessionId);
      else if (method === 'Inspector.targetCrashed') this.#onCrash(sessionId);
      else if (method === 'Inspector.targetReloadedAfterCrash') this.#onReload(sessionId);
    });
    this.#connection.on('detach', () => {
      this.#following = undefined;
      for (const sessionId of [...this.#sessions.keys()]) this.#detached(sessionId);
      this.#crashed.clear();
    });
    guest.on('render-process-gone', () => this.#onCrash(''));
  }

  /** By their ids, the outer ones first. */
  get all(): ReadonlyMap<string, FrameSession> {
    return this.#sessions;
  }

  /** Follows the frames of now and all that come. False if the guest can't be reached. */
  async attach(): Promise<boolean> {
    if (this.#guest.isDestroyed() || !ensureGuestDebuggerAttached(this.#connection)) {
      return false;
    }
    this.#following ??= this.#follow('');
    const following = this.#following;
    const isFollowing = await following;
    // The next call tries again.
    if (!isFollowing && this.#following === following) this.#following = undefined;
    // Also those that come while others are waited for.
    for (const { ready } of this.#sessions.values()) await ready;
    return isFollowing;
  }

  /** Sends a command to a frame's session, or to the guest's own, which is "". */
  send<Method extends keyof Commands>(
    sessionId: string,
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    return this.whileAlive(sessionId, () =>
      this.#connection.sendCommand(method, params, sessionId || undefined),
    );
  }

  /** The engine never answers for a frame or page that has gone or crashed: such waits fail here. */
  whileAlive<Answer>(sessionId: string, ask: () => Promise<Answer>): Promise<Answer> {
    if (this.#isGone(sessionId)) return Promise.reject(goneError());
    const answer = ask();
    return new Promise((resolve, reject) => {
      const underWay = this.#underWay.get(sessionId) ?? new Set();
      this.#underWay.set(sessionId, underWay.add(reject));
      answer.then(resolve, reject).finally(() => underWay.delete(reject));
    });
  }

  dispose(): void {
    this.#detached('');
  }

  #attached({ sessionId, targetInfo, waitingForDebugger }: TargetEvent, parentSessionId: string) {
    const { type, targetId } = targetInfo;
    if (type === 'iframe') this.#add({ sessionId, targetId, parentSessionId });
    if (waitingForDebugger) {
      this.send(sessionId, 'Runtime.runIfWaitingForDebugger').catch(() => {});
    }
  }

  #add({ sessionId, targetId, parentSessionId }: Omit<FrameSession, 'ready'>): void {
    const ready = this.#follow(sessionId);
    const session: FrameSession = { sessionId, targetId, parentSessionId, ready };
    this.#sessions.set(sessionId, session);
    this.emit('attached', session);
  }

  #isGone(sessionId: string): boolean {
    if (sessionId) return this.#crashed.has(sessionId);
    return this.#guest.isDestroyed() || this.#guest.isCrashed();
  }

  #onCrash(sessionId: string): void {
    // The engine may tell of it twice.
    const session = this.#sessions.get(sessionId) ?? this.#crashed.get(sessionId);
    this.#detached(sessionId);
    if (session) this.#crashed.set(sessionId, session);
  }

  #onReload(sessionId: string): void {
    const session = this.#crashed.get(sessionId);
    this.#crashed.delete(sessionId);
    if (session) this.#add(session);
  }

  /** Nobody tells of the frames within a frame that is gone. */
  #detached(sessionId: string): void {
    this.#crashed.delete(sessionId);
    const underWay = this.#underWay.get(sessionId) ?? [];
    this.#underWay.delete(sessionId);
    for (const fail of underWay) fail(goneError());
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    this.#sessions.delete(sessionId);
    this.emit('detached', session);
    for (const inner of [...this.#sessions.values()]) {
      if (inner.parentSessionId === sessionId) this.#detached(inner.sessionId);
    }
  }

  /** Whether frames will be told of. */
  async #follow(sessionId: string): Promise<boolean> {
    // Asks to be told of a crash that happened before.
    this.send(sessionId, 'Inspector.enable').catch(() => {});
    const isDone = await this.send(sessionId, 'Target.setAutoAttach', AUTO_ATTACH).then(
      () => true,
      () => false,
    );
    const inner = [...this.#sessions.values()].filter((one) => one.parentSessionId === sessionId);
    await Promise.all(inner.map(({ ready }) => ready));
    return isDone;
  }
}

const frameSessions = new GuestParts((guest) => new FrameSessions(guest));

export const frameSessionsOf = (guest: WebContents): FrameSessions => frameSessions.of(guest);
