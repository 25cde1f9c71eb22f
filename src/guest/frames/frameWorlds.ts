import { randomUUID } from 'node:crypto';
import { dropOldest } from '../../util/dropOldest.ts';
import type { FrameSessions } from '../frameSessions.ts';

const PAGE_AGENT_ISOLATED_WORLD_NAME = 'vmr_page_agent';

/** Errors of the DevTools protocol that mean that a step hasn't begun, as its world didn't exist. */
const NEVER_BEGAN_RE = /cannot find context|frame with the given id was not found/i;
/** Errors that mean that a step's world didn't exist, or went away while the step ran. */
const STALE_RE = new RegExp(
  `${NEVER_BEGAN_RE.source}|execution context was destroyed|inspected target navigated`,
  'i',
);

/** Worlds remembered for each guest. Those of frames that are gone are the oldest. */
const MAX_WORLDS = 1_000;

/**
 * A document and the debugger session of its renderer process. Execution contexts are numbered anew in each
 * process, so the number of an old document's world may be that of a hostile frame's world in the next.
 */
interface Place {
  sessionId: string;
  loaderId: string;
}

interface World extends Place {
  created: Promise<number>;
  mark: string;
}

interface WorldStep<Result> {
  /**
   * Called before each attempt. Resolves with where the frame is now, and rejects if the step may not run
   * there.
   */
  findPlace(): Promise<Place>;
  run(sessionId: string, contextId: number, mark: string): Promise<Result>;
  /** Whether the step may run again after it was interrupted. */
  isRepeatable: boolean;
}

/** The agent's isolated world in each frame of a guest. Variables of its code last as long as the document. */
export class FrameWorlds {
  readonly #sessions: FrameSessions;
  /** Keys are frame ids. */
  readonly #worlds = new Map<string, World>();

  constructor(sessions: FrameSessions) {
    this.#sessions = sessions;
  }

  /** Runs the step in the frame's world, and once more if that world had just gone. */
  async withWorld<Result>(frameId: string, step: WorldStep<Result>): Promise<Result> {
    try {
      return await this.#attempt(frameId, step);
    } catch (error) {
      const mayRepeat = step.isRepeatable ? STALE_RE : NEVER_BEGAN_RE;
      if (!mayRepeat.test((error as Error).message)) throw error;
    }
    this.#worlds.delete(frameId);
    return this.#attempt(frameId, step);
  }

  async #attempt<Result>(frameId: string, { findPlace, run }: WorldStep<Result>): Promise<Result> {
    const place = await findPlace();
    const known = this.#worlds.get(frameId);
    const isThere = known !== undefined && isSamePlace(known, place);
    const world = isThere ? known : this.#create(frameId, place, findPlace);
    const contextId = await world.created;
    if (contextId) return run(place.sessionId, contextId, world.mark);
    // The next call tries again.
    this.#worlds.delete(frameId);
    throw new Error(`ISOLATED_WORLD_UNAVAILABLE: Frame ${frameId}`);
  }

  #create(frameId: string, place: Place, findPlace: () => Promise<Place>): World {
    const mark = randomUUID();
    const create = async () => {
      const { sessionId } = place;
      const isolated = { frameId, worldName: PAGE_AGENT_ISOLATED_WORLD_NAME };
      const sessions = this.#sessions;
      const created = await sessions.send(sessionId, 'Page.createIsolatedWorld', isolated);
      const { executionContextId: contextId } = created;
      if (!contextId) return 0;
      const expression = `void (globalThis.${MARK_NAME} = '${mark}')`;
      await sessions.send(sessionId, 'Runtime.evaluate', { expression, contextId });
      // The frame may have navigated meanwhile, so that another document got the mark.
      if (!isSamePlace(await findPlace(), place)) throw documentLeftError();
      return contextId;
    };
    const world = { ...place, mark, created: create() };
    this.#worlds.set(frameId, world);
    dropOldest(this.#worlds, MAX_WORLDS);
    world.created.catch(() => this.#worlds.get(frameId) === world && this.#worlds.delete(frameId));
    return world;
  }
}

const isSamePlace = (one: Place, other: Place) =>
  one.sessionId === other.sessionId && one.loaderId === other.loaderId;

/** Global variable of the agent's worlds that holds their random mark. Page scripts can't read it there. */
const MARK_NAME = 'vmrPageAgentMark';

/**
 * The code to put before code that may run only in the marked world. The page can move to another renderer
 * process at any moment, where the same context number may be that of a hostile frame's world.
 */
export const requireMark = (mark: string) =>
  `if (globalThis.${MARK_NAME} !== '${mark}') throw '${mark}';\n`;

/** The error for a step that hasn't begun, so that `withWorld` tries it again. */
export const documentLeftError = () =>
  new Error('Cannot find context: its document has left the frame');
