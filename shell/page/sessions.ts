import type { Session } from '../engine/devtools.ts';
import { EventOrder } from './eventOrder.ts';

/** What a session must know before its first document. One of them is the page's own. */
type Preparation = (session: Session, isPage: boolean) => void;

interface FrameSession {
  session: Session;
  frameId: string;
}

/**
 * All protocol sessions of one page: its own, and one for each frame that lives in another process.
 * Each is born held and gets the same preparations, since nothing is inherited.
 */
export class PageSessions {
  readonly order = new EventOrder();
  /** Protocol domains by which the application's debugger takes part: their questions are its own. */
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

  /** Prepares the sessions that are there and all that come. */
  prepare(preparation: Preparation): void {
    this.#preparations.push(preparation);
    for (const session of this.all) preparation(session, session === this.#page);
  }

  /** Takes in the page's own session. It stays held. */
  open(session: Session): void {
    this.#page = session;
    this.#take(session);
  }

  /** The session that shows a frame: its own, or that of the nearest frame around it. */
  of(frameIds: Iterable<string>): Session | undefined {
    return this.#nearest(frameIds)?.session ?? this.#page;
  }
  /** The frame that has this session, unless it is the main one. */
  frameOf(frameIds: Iterable<string>): string | undefined {
    return this.#nearest(frameIds)?.frameId;
  }

  /** The frame that a session was made for, unless it is the page's own. */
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

  #take(session: Session): void {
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
      // A filter would keep the sessions of workers away, and with them the way to let those run.
      if (targetInfo.type !== 'iframe') {
        const detach = () => {
          session.post('Target.detachFromTarget', { sessionId });
          leave(sessionId);
        };
        // A service worker that loses its session before it has answered stands still for good.
        void child.send('Runtime.runIfWaitingForDebugger').then(detach, detach);
        return;
      }
      if (targetInfo.url) child.readyFrame = targetInfo.targetId;
      this.#frames.set(sessionId, { session: child, frameId: targetInfo.targetId });
      this.#take(child);
      child.post('Runtime.runIfWaitingForDebugger');
    });
    session.on('Target.detachedFromTarget', ({ sessionId }) => leave(sessionId));
    // Nobody tells of a frame or worker whose outer frame has gone first.
    session.onEnd(() => {
      for (const sessionId of children.keys()) leave(sessionId);
    });
    session.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
    for (const preparation of this.#preparations) preparation(session, session === this.#page);
    // Scripts that are added from now on count for the next document, as everywhere.
    session.readyFrame = undefined;
  }
}
