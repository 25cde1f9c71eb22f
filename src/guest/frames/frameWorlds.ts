import type { WebContents } from 'electron';
import type { FrameSessions } from '../frameSessions.ts';

const PAGE_AGENT_ISOLATED_WORLD_NAME = 'vmr_page_agent';

/** What the engine says when a step had no world to begin in. */
const NEVER_BEGAN_RE = /cannot find context|frame with the given id was not found/i;
/** The same, or that the world went away in the middle of the step. */
const STALE_RE = new RegExp(
  `${NEVER_BEGAN_RE.source}|execution context was destroyed|inspected target navigated`,
  'i',
);

interface World {
  sessionId: string;
  loaderId: string;
  created: Promise<number | undefined>;
  contextId?: number | undefined;
}

export interface WorldStep<Result> {
  /** Asked before each attempt: the process that runs the frame now, if the step may still run there. */
  findSession(): Promise<{ sessionId: string; loaderId: string }>;
  run(sessionId: string, contextId: number): Promise<Result>;
  /** Whether nothing is lost when the step begins once more after it was broken off. */
  isRepeatable: boolean;
}

/** The agent's own world in each frame of a guest. What its code leaves there stays until the frame goes. */
export class FrameWorlds {
  readonly #sessions: FrameSessions;
  readonly #worlds = new Map<string, World>();

  constructor(guest: WebContents, sessions: FrameSessions) {
    this.#sessions = sessions;
    guest.debugger.on('message', (_event, method, params, sessionId = '') => {
      if (method === 'Page.frameNavigated') {
        this.#worlds.delete(keyOf(sessionId, params.frame.id));
      } else if (method === 'Runtime.executionContextDestroyed') {
        this.#drop((world) => world.contextId === params.executionContextId);
      } else if (method === 'Runtime.executionContextsCleared') {
        this.#drop((world) => world.sessionId === sessionId);
      }
    });
    guest.debugger.on('detach', () => this.#worlds.clear());
    sessions.on('detached', (session) =>
      this.#drop(({ sessionId }) => sessionId === session.sessionId),
    );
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
    return step.run(...(await this.#enter(frameId, step, { anew: true })));
  }

  async #enter(
    frameId: string,
    { findSession }: Pick<WorldStep<unknown>, 'findSession'>,
    { anew = false } = {},
  ): Promise<[sessionId: string, contextId: number]> {
    const { sessionId, loaderId } = await findSession();
    const known = this.#worlds.get(keyOf(sessionId, frameId));
    if (anew || known?.loaderId !== loaderId) this.#worlds.delete(keyOf(sessionId, frameId));
    const contextId = await this.#worldOf(sessionId, frameId, loaderId);
    if (!contextId) throw new Error(`ISOLATED_WORLD_UNAVAILABLE: Frame ${frameId}`);
    return [sessionId, contextId];
  }

  #worldOf(sessionId: string, frameId: string, loaderId: string): Promise<number | undefined> {
    const key = keyOf(sessionId, frameId);
    const known = this.#worlds.get(key);
    if (known) return known.created;
    const world: World = { sessionId, loaderId, created: this.#create(sessionId, frameId) };
    this.#worlds.set(key, world);
    const settle = (contextId?: number) => {
      world.contextId = contextId;
      // Without one the next call tries again. Another world may stand here by now.
      if (!contextId && this.#worlds.get(key) === world) this.#worlds.delete(key);
    };
    world.created.then(settle, () => settle());
    return world.created;
  }

  async #create(sessionId: string, frameId: string): Promise<number | undefined> {
    const created = await this.#sessions.send(sessionId, 'Page.createIsolatedWorld', {
      frameId,
      worldName: PAGE_AGENT_ISOLATED_WORLD_NAME,
    });
    return created.executionContextId;
  }

  #drop(isGone: (world: World) => boolean): void {
    for (const [key, world] of this.#worlds) if (isGone(world)) this.#worlds.delete(key);
  }
}

const keyOf = (sessionId: string, frameId: string) => `${sessionId}::${frameId}`;
