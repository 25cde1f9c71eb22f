import type { AgentRow } from '../computerActuator/agents.ts';

/** A takeover that lasts longer counts as forgotten. */
export const TAKEOVER_MAX_MS = 15 * 60_000;

interface TakeoverHooks {
  pauseAgent: (actorId: string) => void;
  resumeAgent: (actorId: string) => Promise<void>;
  /** Called at the end of a takeover whose agent has no lease any more. */
  onReleased: (actorId: string) => void;
  onExpired: (actorId: string) => void;
}

/**
 * The agents that the user has taken over from their tiles. An agent whose lease ends meanwhile stays listed
 * as stopped, so that its tile stays until the user is done.
 */
export class Takeovers {
  readonly #hooks: TakeoverHooks;
  /** Timers by the agent's id. An agent is taken over exactly as long as it has one. */
  readonly #timers = new Map<string, NodeJS.Timeout>();
  /** Agents that are taken over and have no lease any more. */
  readonly #retained = new Map<string, AgentRow>();

  constructor(hooks: TakeoverHooks) {
    this.#hooks = hooks;
  }

  has(actorId: string): boolean {
    return this.#timers.has(actorId);
  }

  /** Only a running agent can be taken over: no hand-back may revive one that was stopped. */
  take({ actor: { id }, stopped }: AgentRow): boolean {
    if (stopped || this.has(id)) return false;
    this.#timers.set(id, setTimeout(() => this.#expire(id), TAKEOVER_MAX_MS).unref());
    this.#hooks.pauseAgent(id);
    return true;
  }

  /** Resolves with false if the agent wasn't taken over. */
  async handBack(actorId: string): Promise<boolean> {
    const hasLeft = this.#retained.has(actorId);
    if (!this.end(actorId)) return false;
    if (!hasLeft) await this.#hooks.resumeAgent(actorId);
    return true;
  }

  /** Ends a takeover without handing the agent back: it doesn't go on. */
  end(actorId: string): boolean {
    if (!this.has(actorId)) return false;
    clearTimeout(this.#timers.get(actorId));
    this.#timers.delete(actorId);
    if (this.#retained.delete(actorId)) this.#hooks.onReleased(actorId);
    return true;
  }

  /** To be called when an agent's lease has ended. Returns whether the agent stays listed. */
  leftLease(agent: AgentRow): boolean {
    if (!this.has(agent.actor.id)) return false;
    this.#retained.set(agent.actor.id, { ...agent, stopped: true });
    return true;
  }

  /** To be called for each agent that has a lease. */
  inLease(actorId: string): void {
    this.#retained.delete(actorId);
  }

  /** Adds the agents that stay listed without a lease. */
  view(agents: readonly AgentRow[]): AgentRow[] {
    const present = new Set(agents.map(({ actor }) => actor.id));
    const kept = [...this.#retained.values()].filter(({ actor }) => !present.has(actor.id));
    return [...agents, ...kept];
  }

  clear(): void {
    for (const id of [...this.#timers.keys()]) this.end(id);
  }

  #expire(actorId: string): void {
    this.end(actorId);
    this.#hooks.onExpired(actorId);
  }
}
