import { dropOldest } from '../../util/dropOldest.ts';
import type { FrameSessions } from '../frameSessions.ts';

const PAGE_AGENT_ISOLATED_WORLD_NAME = 'vmr_page_agent';

/** What the engine says when a step had no world to begin in. */
const NEVER_BEGAN_RE = /cannot find context|frame with the given id was not found/i;
/** The same, or that the world went away in the middle of the step. */
const STALE_RE = new RegExp(
  `${NEVER_BEGAN_RE.source}|execution context was destroyed|inspected target navigated`,
  'i',
);

/** Worlds of frames that are gone. */
const MAX_WORLDS = 1_000;

/**
 * A document and the session of the process that runs it. Each process counts its worlds anew, so the number
 * of one document's world may be that of a hostile frame's own in the next.
 */
interface Place {
  sessionId: string;
  loaderId: string;
}

interface World extends Place {
  created: Promise<number>;
}

export interface WorldStep<Result> {
  /** Asked before each attempt: where the frame is now, if the step may still run there. */
  findPlace(): Promise<Place>;
  run(sessionId: string, contextId: number): Promise<Result>;
  /** Whether nothing is lost when the step begins once more after it was broken off. */
  isRepeatable: boolean;
}

/** The agent's own world in each frame of a guest. What its code leaves there stays until the document goes. */
export class FrameWorlds {
  readonly #sessions: FrameSessions;
  /** By the ids of their frames. */
  readonly #worlds = new Map<string, World>();

  constructor(sessions: FrameSessions) {
    this.#sessions = sessions;
  }

  /** Runs the step in the frame's world, once more if that has just gone. */
  async withWorld<Result>(frameId: string, step: WorldStep<Result>): Promise<Result> {
    const place = await this.#enter(frameId, step);
    try {
      return await step.run(...place);
    } catch (error) {
      const mayRepeat = step.isRepeatable ? STALE_RE : NEVER_BEGAN_RE;
      if (!mayRepeat.test((error as Error).message)) throw error;
    }
    this.#worlds.delete(frameId);
    return step.run(...(await this.#enter(frameId, step)));
  }

  async #enter(
    frameId: string,
    { findPlace }: Pick<WorldStep<unknown>, 'findPlace'>,
  ): Promise<[sessionId: string, contextId: number]> {
    const { sessionId, loaderId } = await findPlace();
    const known = this.#worlds.get(frameId);
    const isThere = known?.sessionId === sessionId && known.loaderId === loaderId;
    const contextId = await (isThere ? known.created : this.#create(frameId, sessionId, loaderId));
    if (contextId) return [sessionId, contextId];
    // The next call tries again.
    this.#worlds.delete(frameId);
    throw new Error(`ISOLATED_WORLD_UNAVAILABLE: Frame ${frameId}`);
  }

  #create(frameId: string, sessionId: string, loaderId: string): Promise<number> {
    const world = { frameId, worldName: PAGE_AGENT_ISOLATED_WORLD_NAME };
    const created = this.#sessions
      .send(sessionId, 'Page.createIsolatedWorld', world)
      .then(({ executionContextId }) => executionContextId);
    this.#worlds.set(frameId, { sessionId, loaderId, created });
    dropOldest(this.#worlds, MAX_WORLDS);
    created.catch(() => this.#worlds.delete(frameId));
    return created;
  }
}
