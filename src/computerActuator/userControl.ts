import { ActuatorStatus } from '../actuator/proto/gen/actuator_pb.js';
import { dropOldest } from '../util/dropOldest.ts';
import { visibleText } from '../util/invisible.ts';
import { truncateUtf8 } from '../util/utf8.ts';
import type { ComputerActuator } from './actuator.ts';

/** Most agents that are kept stopped, and most that are kept taken over. */
const MAX_STOPPED_AGENTS = 64;
const MAX_PAUSE_DETAIL_BYTES = 64;

const { USER_STOP, USER_TAKEOVER, USER_RESUME } = ActuatorStatus;

interface HandBack {
  done: Promise<void>;
  /** `restart`: requested again after it was cancelled, so the fence must be lifted once more. */
  state: 'clearing' | 'restart' | 'cancelled';
}

/** Lets the user stop one agent, take it over and hand it back, while the others go on. */
export class UserControl {
  readonly #actuator: ComputerActuator;
  /** Hand-backs in progress, by the agent's id. */
  readonly #handBacks = new Map<string, HandBack>();

  constructor(actuator: ComputerActuator) {
    this.#actuator = actuator;
  }

  /** Stops an agent for good. */
  stopAgent(actorId: string): void {
    const { agents } = this.#actuator;
    if (!actorId || agents.stopped.has(actorId)) return;
    const takeover = agents.takeovers.get(actorId);
    this.#cancelHandBack(actorId);
    this.#release(actorId);
    this.#fenceRuns(actorId, 'stopped');
    if (takeover?.reported) this.#report(USER_STOP, actorId, 'user Stop after takeover');
    agents.stopped.add(actorId);
    dropOldest(agents.stopped, MAX_STOPPED_AGENTS);
    this.#leave(actorId, 'stopped');
  }

  pauseAgent(actorId: string): void {
    const { agents } = this.#actuator;
    if (!actorId || agents.stopped.has(actorId)) return;
    if (agents.takeovers.has(actorId)) {
      if (!this.#cancelHandBack(actorId)) return;
      this.#fenceRuns(actorId, 'paused');
      this.#actuator.abortAgent(actorId);
      this.#actuator.pushState();
      return;
    }
    const reported = agents.isConversation(actorId);
    agents.takeovers.set(actorId, { reported, leaseEnded: false });
    this.#fenceRuns(actorId, 'paused');
    const [oldest = ''] = agents.takeovers.keys();
    // If its takeover were just forgotten, the language server would keep that agent waiting forever.
    if (agents.takeovers.size > MAX_STOPPED_AGENTS) this.stopAgent(oldest);
    this.#leave(actorId, 'taken over');
    if (reported) this.#report(USER_TAKEOVER, actorId, this.takeoverDetail(actorId));
  }

  /** Hands back an agent that was taken over. Fails when the surface can't lift its fence. */
  async resumeAgent(actorId: string): Promise<void> {
    const { stopped, takeovers } = this.#actuator.agents;
    if (!takeovers.has(actorId) || stopped.has(actorId)) return;
    const running = this.#handBacks.get(actorId);
    if (running) {
      running.state = 'restart';
      return running.done;
    }
    const { promise: done, resolve } = Promise.withResolvers<void>();
    const handBack: HandBack = { done, state: 'clearing' };
    this.#handBacks.set(actorId, handBack);
    resolve(this.#handBack(actorId, handBack));
    return done;
  }

  /** The agent turns out to be a conversation that the language server can be told about. */
  reportTakeover(actorId: string): void {
    const takeover = this.#actuator.agents.takeovers.get(actorId);
    if (!takeover || takeover.reported) return;
    takeover.reported = true;
    this.#report(USER_TAKEOVER, actorId, this.takeoverDetail(actorId));
  }

  /** The name of the app that the user took over. */
  takeoverDetail(actorId: string): string {
    const appName = this.#actuator.agents.rows.get(actorId)?.appName ?? '';
    return truncateUtf8(visibleText(appName), MAX_PAUSE_DETAIL_BYTES);
  }

  async settled(): Promise<void> {
    await Promise.allSettled([...this.#handBacks.values()].map(({ done }) => done));
  }

  /** A pause of all agents ends every takeover too. Returns the agents that were taken over. */
  endTakeovers(): { id: string; reported: boolean }[] {
    const { takeovers } = this.#actuator.agents;
    const ended = [...takeovers].map(([id, { reported }]) => ({ id, reported }));
    takeovers.clear();
    for (const { id } of ended) this.#cancelHandBack(id);
    return ended;
  }

  async #handBack(actorId: string, handBack: HandBack): Promise<void> {
    const actuator = this.#actuator;
    const { agents } = actuator;
    const is = (state: HandBack['state']) => handBack.state === state;
    try {
      do {
        handBack.state = 'clearing';
        // Agents without fences of their own share the one that a pause holds.
        if (actuator.isMultiAgent || !actuator.pause) await actuator.clearAgent(actorId);
      } while (is('restart'));
    } finally {
      this.#handBacks.delete(actorId);
    }
    const takeover = agents.takeovers.get(actorId);
    if (agents.stopped.has(actorId) || (takeover && is('cancelled'))) {
      return actuator.abortAgent(actorId);
    }
    if (!takeover) return;

    this.#release(actorId);
    actuator.log(`agent ${actorId} handed back by the user`);
    actuator.pushState();
    if (takeover.reported) await this.#report(USER_RESUME, actorId, 'user hand back');
  }

  /** Returns whether a hand-back was in progress. */
  #cancelHandBack(actorId: string): boolean {
    const handBack = this.#handBacks.get(actorId);
    if (handBack) handBack.state = 'cancelled';
    return handBack !== undefined;
  }

  /** Ends a takeover; the row of an agent whose lease is over goes with it. */
  #release(actorId: string): void {
    const { takeovers, rows } = this.#actuator.agents;
    if (takeovers.get(actorId)?.leaseEnded) rows.delete(actorId);
    takeovers.delete(actorId);
  }

  #fenceRuns(actorId: string, fence: 'stopped' | 'paused'): void {
    for (const run of this.#actuator.runs) {
      if (run.actor.id === actorId && run.agentFence !== 'stopped') run.agentFence = fence;
    }
  }

  #leave(actorId: string, how: string): void {
    const actuator = this.#actuator;
    actuator.agents.foreground.delete(actorId);
    actuator.log(`agent ${actorId} ${how} by the user`);
    actuator.abortAgent(actorId);
    actuator.syncArm();
    actuator.pushState();
  }

  #report(status: ActuatorStatus, rootConversationId: string, detail: string): Promise<void> {
    return this.#actuator.reportControl({ status, rootConversationId, detail });
  }
}
