import type { Session } from '../engine/devtools.ts';
import { startWorker } from '../engine/workers.ts';
import { EventOrder } from './eventOrder.ts';

/** Sets up a session before its first document. `isPage` is true for the page's own session. */
type Preparation = (session: Session, isPage: boolean) => void;

interface FrameSession {
  session: Session;
  frameId: string;
}

/**
 * All protocol sessions of a page: its own, and one for each frame in another process. Each starts paused and is set
 * up alike, as sessions inherit no settings.
 */
export class PageSessions {
  readonly order = new EventOrder();
  /** Protocol domains that the application's debugger has enabled. It handles their pauses itself. */
  readonly debugged = new Set<string>();
  #page: Session | undefined;
  #frames = new Map<string, FrameSession>();
  #preparations: Preparation[] = [];

  get page(): Session | undefined {
    return this.#page;
  }
  get all(): Session[] {
    const frames = [...this.#frames.values()].map(({ session }) => session);
    return this.#page ? [this.#page, ...frames] : frames;
  }

  /** Sets up all present and future sessions. */
  prepare(preparation: Preparation): void {
    this.#preparations.push(preparation);
    for (const session of this.all) preparation(session, session === this.#page);
  }

  /** Adds the page's own session, which stays paused. */
  open(session: Session): void {
    this.#page = session;
    this.#adopt(session);
  }

  /**
   * The session for a frame, given the ids of the frame and its ancestors: its own, or that of its nearest ancestor.
   */
  of(frameIds: Iterable<string>): Session | undefined {
    return this.#nearest(frameIds)?.session ?? this.#page;
  }
  /** The id of the nearest frame that has its own session. Nothing for the page's session. */
  frameOf(frameIds: Iterable<string>): string | undefined {
    return this.#nearest(frameIds)?.frameId;
  }

  /** The frame that a session was opened for. Nothing for the page's own session. */
  frameOfSession(session: Session): string | undefined {
    return [...this.#frames.values()].find((one) => one.session === session)?.frameId;
  }

  #nearest(frameIds: Iterable<string>): FrameSession | undefined {
    for (const id of frameIds) {
      const own = [...this.#frames.values()].find(({ frameId }) => frameId === id);
      if (own) return own;
    }
    return undefined;
  }

  close(reason: string): void {
    for (const session of this.all) session.close(reason);
    this.#page = undefined;
    this.#frames.clear();
  }

  #adopt(session: Session): void {
    session.deliver = this.order.run;
    session.resendsSettings = true;
    const children = new Map<string, Session>();
    const leave = (sessionId: string) => {
      const gone = children.get(sessionId);
      children.delete(sessionId);
      this.#frames.delete(sessionId);
      gone?.close('The frame is gone');
    };
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = session.child(sessionId);
      children.set(sessionId, child);
      // Workers can't be filtered out, as they start paused and need a command to run.
      if (targetInfo.type !== 'iframe') {
        const detach = () => {
          session.post('Target.detachFromTarget', { sessionId });
          leave(sessionId);
        };
        void startWorker(child).then(detach);
        return;
      }
      if (targetInfo.url) child.readyFrame = targetInfo.targetId;
      this.#frames.set(sessionId, { session: child, frameId: targetInfo.targetId });
      this.#adopt(child);
      child.post('Runtime.runIfWaitingForDebugger');
    });
    session.on('Target.detachedFromTarget', ({ sessionId }) => leave(sessionId));
    // There is no event for a frame or worker whose outer frame is gone first.
    session.onEnd(() => {
      for (const sessionId of children.keys()) leave(sessionId);
    });
    session.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
    for (const preparation of this.#preparations) preparation(session, session === this.#page);
    // Scripts that are added later run in the next document, as in all sessions.
    session.readyFrame = undefined;
  }
}
