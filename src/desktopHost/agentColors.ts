import { agentColorIndex } from '../computerActuator/agents.ts';
import type { ComputerActor } from '../computerActuator/driver/contract.ts';
import { AGENT_COLOR_COUNT } from '../computerActuator/limits.ts';

/** Gives the agents that are present colours of their own, as long as there are enough. */
export class AgentColors {
  readonly #slots = new Map<string, number>();

  /** Frees the colours of all agents that aren't listed. */
  sync(agentIds: readonly string[]): void {
    const present = new Set(agentIds);
    for (const id of this.#slots.keys()) if (!present.has(id)) this.#slots.delete(id);
    for (const id of present) this.of(id);
  }

  /** The index of an agent's colour, which it keeps. It follows from the agent's id if that colour is free. */
  of(agentId: string): number {
    const known = this.#slots.get(agentId);
    if (known !== undefined) return known;
    const holders = Array<number>(AGENT_COLOR_COUNT).fill(0);
    for (const slot of this.#slots.values()) holders[slot]!++;
    const fewest = Math.min(...holders);
    let slot = agentColorIndex(agentId);
    while (holders[slot] !== fewest) slot = (slot + 1) % AGENT_COLOR_COUNT;
    this.#slots.set(agentId, slot);
    return slot;
  }

  recolor<T extends { actor: ComputerActor }>(entry: T): T {
    return { ...entry, actor: { ...entry.actor, colorIndex: this.of(entry.actor.id) } };
  }
}
