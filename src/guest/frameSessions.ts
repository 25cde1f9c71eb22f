/**
 * Frames of other sites run in renderer processes of their own, which the DevTools protocol session of their
 * page doesn't reach. Each has a child session, which all modules that work on the guest share.
 */
import { EventEmitter } from 'node:events';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { Debugger, WebContents } from 'electron';
import { GuestParts } from './guestParts.ts';
import { ensureGuestDebuggerAttached } from './sharedDebugger.ts';

const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };

export interface FrameSession {
  readonly sessionId: string;
  /** The protocol's id of the frame, too. */
  readonly targetId: string;
  /** "" for the session of the guest itself. */
  readonly parentSessionId: string;
  /** Resolves when the frames within this one have their sessions, too. Never rejects. */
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
  /** Sessions of crashed frames, which answer no command until the frame loads again. */
  readonly #crashed = new Map<string, FrameSession>();
  /** Rejects each command that waits for an answer, by the id of its session. */
  readonly #pending = new Map<string, Set<(error: Error) => void>>();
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

  /** The sessions of frames by their ids, outer frames first. */
  get all(): ReadonlyMap<string, FrameSession> {
    return this.#sessions;
  }

  /** Opens sessions for all frames of now and later. False if the guest's debugger can't be attached. */
  async attach(): Promise<boolean> {
    if (this.#guest.isDestroyed() || !ensureGuestDebuggerAttached(this.#connection)) {
      return false;
    }
    this.#following ??= this.#follow('');
    const following = this.#following;
    const isFollowing = await following;
    // The next call tries again.
    if (!isFollowing && this.#following === following) this.#following = undefined;
    // The iterator also gives sessions that are added during these waits.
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

  /** Rejects when the frame or page crashes or goes, since the engine then never answers. */
  whileAlive<Answer>(sessionId: string, ask: () => Promise<Answer>): Promise<Answer> {
    if (this.#isGone(sessionId)) return Promise.reject(goneError());
    const answer = ask();
    return new Promise((resolve, reject) => {
      const pending = this.#pending.get(sessionId) ?? new Set();
      this.#pending.set(sessionId, pending.add(reject));
      answer.then(resolve, reject).finally(() => pending.delete(reject));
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
    // The engine may report a crash twice.
    const session = this.#sessions.get(sessionId) ?? this.#crashed.get(sessionId);
    this.#detached(sessionId);
    if (session) this.#crashed.set(sessionId, session);
  }

  #onReload(sessionId: string): void {
    const session = this.#crashed.get(sessionId);
    this.#crashed.delete(sessionId);
    if (session) this.#add(session);
  }

  /** Also ends the sessions within a frame, which the engine doesn't report when the frame goes. */
  #detached(sessionId: string): void {
    this.#crashed.delete(sessionId);
    const pending = this.#pending.get(sessionId) ?? [];
    this.#pending.delete(sessionId);
    for (const fail of pending) fail(goneError());
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    this.#sessions.delete(sessionId);
    this.emit('detached', session);
    for (const inner of [...this.#sessions.values()]) {
      if (inner.parentSessionId === sessionId) this.#detached(inner.sessionId);
    }
  }

  /** Has the engine open a session for each frame within this one. False if it refuses. */
  async #follow(sessionId: string): Promise<boolean> {
    // Also reports a crash that happened before.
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
