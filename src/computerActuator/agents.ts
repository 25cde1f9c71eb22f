import type { IncomingRequest } from '../actuator/contract.ts';
import type { ComputerRequestSchema } from '../actuator/proto/gen/computer_payload_pb.js';
import { dropOldest } from '../util/dropOldest.ts';
import { visibleText } from '../util/invisible.ts';
import { truncateUtf8 } from '../util/utf8.ts';
import type { ComputerActor, SurfaceRect } from './driver/contract.ts';
import { AGENT_COLOR_COUNT, MAX_ACTOR_LABEL_BYTES, MAX_APP_NAME_BYTES } from './limits.ts';

const MAX_KNOWN_APPS = 256;
/** Most agents that are remembered as conversations of their own. */
const MAX_KNOWN_RILLOWS = 256;
const FNV_OFFSET = 0x811c9dc5;
const FNV_PRIME = 0x01000193;

/** Whether an agent works with the user's screen, pointer and keyboard, or beside them. */
export type AgentMode = 'foreground' | 'background';

/** An agent as the host shows it. */
export interface AgentRow {
  actor: ComputerActor;
  rootConversationId: string;
  mode: AgentMode;
  /** The app of the agent's latest action. */
  appName: string;
  lastActivityMs: number;
  /** The user has stopped the agent for good. */
  stopped: boolean;
  /** The user has taken the agent over. */
  paused: boolean;
}

/** An agent's action, as the host shows it to the user. Positions are points of the displays. */
export interface AgentActivity {
  /** The action's type in lower case, or `click_ref`, `screenshot` or `done`. */
  kind: string;
  mode: AgentMode;
  ok: boolean;
  appId?: string;
  point?: { x: number; y: number };
  bounds?: SurfaceRect;
  scroll?: { dx: number; dy: number };
  actor: ComputerActor;
  rootConversationId: string;
}

/** An activity without the agent. */
export type ActivityEvent = Omit<AgentActivity, 'actor' | 'rootConversationId'>;

interface Takeover {
  /** The language server knows of the takeover. */
  reported: boolean;
  /** The agent's lease has ended since. It stays listed only so that it can be handed back. */
  leaseEnded: boolean;
}

/** The agent of a request: a conversation of its own where it has one. */
export function actorOf(request: IncomingRequest<typeof ComputerRequestSchema>): ComputerActor {
  const id = request.rillowId || request.rootConversationId || request.requestId;
  const label = truncateUtf8(visibleText(request.payload.actorLabel), MAX_ACTOR_LABEL_BYTES);
  return { id, ...(label && { label }), colorIndex: agentColorIndex(id) };
}

/** FNV-1a over the id's UTF-16 code units. */
export function agentColorIndex(id: string): number {
  let hash = FNV_OFFSET;
  for (let i = 0; i < id.length; i++) hash = Math.imul(hash ^ id.charCodeAt(i), FNV_PRIME);
  return (hash >>> 0) % AGENT_COLOR_COUNT;
}

/** Keeps track of the agents: which ones work, where, and which the user has stopped or taken over. */
export class Agents {
  /** In the order of their first appearance. */
  readonly rows = new Map<string, Omit<AgentRow, 'stopped' | 'paused'>>();
  /** The conversations whose lease is active; the empty one stands for an unnamed owner. */
  readonly owners = new Set<string>();
  /** Agents that work with the user's screen, pointer and keyboard. */
  readonly foreground = new Set<string>();
  readonly stopped = new Set<string>();
  readonly takeovers = new Map<string, Takeover>();
  /** The app that agents last worked in. */
  appName = '';
  /** Names of bound apps, by id. */
  readonly #appNames = new Map<string, string>();
  /** Agents whose id is a conversation that the language server can be told about. */
  readonly #conversations = new Set<string>();

  noteConversation(id: string): void {
    this.#conversations.delete(id);
    this.#conversations.add(id);
    dropOldest(this.#conversations, MAX_KNOWN_RILLOWS);
  }

  isConversation(id: string): boolean {
    return this.#conversations.has(id) || this.owners.has(id);
  }

  /** Whether the user has stopped or taken over this agent alone. A stop wins over a takeover. */
  fenceOf(id: string): 'stopped' | 'paused' | undefined {
    if (this.stopped.has(id)) return 'stopped';
    return this.takeovers.has(id) ? 'paused' : undefined;
  }

  /** The lease of one owner ends, or every lease. An agent taken over by the user stays listed. */
  endLeases(owner = ''): void {
    const ended = (id: string) => !owner || id === owner;
    for (const id of [...this.owners, ...this.foreground, ...this.rows.keys()].filter(ended)) {
      this.owners.delete(id);
      this.foreground.delete(id);
      if (!this.takeovers.has(id)) this.rows.delete(id);
    }
    for (const [id, takeover] of this.takeovers) if (ended(id)) takeover.leaseEnded = true;
  }

  noteAppName(appId: string, name: string): void {
    this.#appNames.delete(appId);
    this.#appNames.set(appId, name);
    dropOldest(this.#appNames, MAX_KNOWN_APPS);
  }

  /** Updates the agent's row. */
  noteActivity({ kind, mode, ok, appId, actor, rootConversationId }: AgentActivity, now: number) {
    const row = this.rows.get(actor.id);
    let appName = row?.appName ?? '';
    if (ok && appId) {
      appName = truncateUtf8(this.#appNames.get(appId) ?? appId, MAX_APP_NAME_BYTES);
    }
    const neutral = kind === 'done' || kind === 'wait';
    this.rows.set(actor.id, {
      actor,
      rootConversationId,
      mode: neutral ? (row?.mode ?? mode) : mode,
      appName,
      lastActivityMs: now,
    });
  }

  list(): AgentRow[] {
    return [...this.rows.values()].map((row) => ({
      ...row,
      actor: { ...row.actor },
      stopped: this.stopped.has(row.actor.id),
      paused: this.takeovers.has(row.actor.id),
    }));
  }
}
