import { randomUUID } from 'node:crypto';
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
  mark: string;
}

export interface WorldStep<Result> {
  /** Asked before each attempt: where the frame is now, if the step may still run there. */
  findPlace(): Promise<Place>;
  run(sessionId: string, contextId: number, mark: string): Promise<Result>;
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
      // Or another document may have got the mark.
      if (!isSamePlace(await findPlace(), place)) throw documentLeft();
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

/** No page can guess the mark, nor read it in the agent's world. */
const MARK_NAME = 'vmrPageAgentMark';

/**
 * Must stand before code that may run in the marked world alone. Its page can move to another process at any
 * moment, where the world's number may be that of a hostile frame's own.
 */
export const requireMark = (mark: string) =>
  `if (globalThis.${MARK_NAME} !== '${mark}') throw '${mark}';\n`;

/** The step hasn't begun. */
export const documentLeft = () => new Error('Cannot find context: its document has left the frame');
