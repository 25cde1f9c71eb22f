import type { AgentActivity } from '../computerActuator/agents.ts';
import { dropOldest } from '../util/dropOldest.ts';

const MIN_INTERVAL_MS = 66;
/** Kinds of activities that come in bursts, one for each piece of a text. */
const TYPING: ReadonlySet<string> = new Set(['ax_set_value', 'type']);
const MAX_AGENTS = 256;

interface AgentPace {
  sentAtMs: number;
  kind: string;
  pending?: AgentActivity | undefined;
  timer?: NodeJS.Timeout | undefined;
}

/**
 * Limits how often viewers hear that an agent types. The latest such activity always arrives, and before
 * the agent's next one of another kind.
 */
export class ActivityThrottle {
  readonly #output: (activity: AgentActivity) => void;
  readonly #paces = new Map<string, AgentPace>();

  constructor(output: (activity: AgentActivity) => void) {
    this.#output = output;
  }

  push(activity: AgentActivity): void {
    const pace = this.#paceOf(activity.actor.id);
    if (!TYPING.has(activity.kind) || activity.kind !== pace.kind) {
      this.#flush(pace);
      return this.#send(pace, activity);
    }
    const waitMs = pace.sentAtMs + MIN_INTERVAL_MS - performance.now();
    if (waitMs <= 0 && !pace.pending) return this.#send(pace, activity);
    pace.pending = activity;
    pace.timer ??= setTimeout(() => this.#flush(pace), waitMs).unref();
  }

  /** Drops all pending activities. */
  clear(): void {
    for (const { timer } of this.#paces.values()) clearTimeout(timer);
    this.#paces.clear();
  }

  #paceOf(agentId: string): AgentPace {
    const pace = this.#paces.get(agentId) ?? { sentAtMs: -Infinity, kind: '' };
    this.#paces.set(agentId, pace);
    dropOldest(this.#paces, MAX_AGENTS);
    return pace;
  }

  #flush(pace: AgentPace): void {
    clearTimeout(pace.timer);
    pace.timer = undefined;
    if (pace.pending) this.#send(pace, pace.pending);
  }

  #send(pace: AgentPace, activity: AgentActivity): void {
    pace.pending = undefined;
    pace.sentAtMs = performance.now();
    pace.kind = activity.kind;
    this.#output(activity);
  }
}
