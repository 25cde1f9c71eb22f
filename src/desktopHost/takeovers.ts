import type { AgentRow } from '../computerActuator/agents.ts';

/** Nobody works in an agent's window for so long and then hands it back. */
export const TAKEOVER_MAX_MS = 15 * 60_000;

interface TakeoverHooks {
  pauseAgent: (actorId: string) => void;
  resumeAgent: (actorId: string) => Promise<void>;
  /** The takeover of an agent that had left meanwhile is over. */
  onReleased: (actorId: string) => void;
  onExpired: (actorId: string) => void;
}

/**
 * The agents that the user has taken over from their tiles. One that leaves meanwhile is kept, as if
 * stopped, so that its tile stays until the user is done.
 */
export class Takeovers {
  readonly #hooks: TakeoverHooks;
  /** An agent is taken over exactly as long as it has one. */
  readonly #timers = new Map<string, NodeJS.Timeout>();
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

  /** False when there was nothing to hand back. */
  async handBack(actorId: string): Promise<boolean> {
    const hasLeft = this.#retained.has(actorId);
    if (!this.end(actorId)) return false;
    if (!hasLeft) await this.#hooks.resumeAgent(actorId);
    return true;
  }

  /** Without a hand-back: the agent doesn't go on. */
  end(actorId: string): boolean {
    if (!this.has(actorId)) return false;
    clearTimeout(this.#timers.get(actorId));
    this.#timers.delete(actorId);
    if (this.#retained.delete(actorId)) this.#hooks.onReleased(actorId);
    return true;
  }

  /** Returns whether the agent is kept. */
  leftLease(agent: AgentRow): boolean {
    if (!this.has(agent.actor.id)) return false;
    this.#retained.set(agent.actor.id, { ...agent, stopped: true });
    return true;
  }

  inLease(actorId: string): void {
    this.#retained.delete(actorId);
  }

  /** With those that are kept. */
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
