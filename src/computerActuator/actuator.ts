import type { Registration, RequestContext, StatusReportInit } from '../actuator/contract.ts';
import { ENVELOPE_LIMITS } from '../actuator/limits.ts';
import {
  type ActuatorLimits,
  ActuatorStatus,
  type SubscribeAck,
} from '../actuator/proto/gen/actuator_pb.js';
import type {
  ComputerHelloSchema,
  ComputerRequest,
  ComputerResultSchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import { backoffDelayMs } from '../actuator/reconnect.ts';
import { truncateUtf8 } from '../util/utf8.ts';
import {
  type ActivityEvent,
  type AgentActivity,
  type AgentMode,
  type AgentRow,
  Agents,
} from './agents.ts';
import type { AbortScope, ComputerActor, ComputerSurfaceDriver } from './driver/contract.ts';
import { ERR_TEXT } from './errors.ts';
import { MAX_APP_NAME_BYTES } from './limits.ts';
import { hasBackgroundAction, isForegroundBatch } from './operations.ts';

/** How often a wait inside a batch checks whether the batch may go on. */
const WAIT_STEP_MS = 100;
/** Attempts on one stream to report a Stop, a takeover or a hand-back of the user. */
const MAX_REPORT_TRIES = 3;
const REPORT_BACKOFF = { initialMs: 250, maxMs: 2000, jitter: 0 };

/** Why all agents are paused, as the status that the language server is told. */
export type PauseStatus = ActuatorStatus.USER_STOP | ActuatorStatus.USER_TAKEOVER;

/** The user has ended the turn of every agent. The runs that this cut off don't go on after it. */
export interface Pause {
  readonly status: PauseStatus;
}

/** One accepted request, until it is answered. */
export interface ComputerRun {
  readonly context: RequestContext<typeof ComputerResultSchema>;
  readonly actor: ComputerActor;
  readonly rootConversationId: string;
  /** The language server's stream that brought the request. */
  readonly stream: SubscribeAck | undefined;
  /** Time since the epoch; 0 without a deadline. */
  readonly deadlineMs: number;
  /** Accepted while the surface could serve one agent at a time only. */
  readonly singleAgent: boolean;
  abandoned: boolean;
  pause: Pause | undefined;
  /** Set if the user has stopped or taken over this agent alone. */
  agentFence: 'stopped' | 'paused' | undefined;
  /** Resolves after the answer. */
  settled: Promise<void>;
  /** Ends the request's script while that runs. */
  script?: AbortController;
}

/** What the host shows of the agents. */
export interface ComputerActuatorState {
  agentActive: boolean;
  paused: boolean;
  pauseCause?: 'user_stop' | 'user_takeover';
  connected: boolean;
  mode: AgentMode;
  appName: string;
  agents: AgentRow[];
}

export interface ComputerActuatorOptions {
  driver: ComputerSurfaceDriver;
  /** Called often, also when nothing has changed, with a new object each time. */
  onState?: (state: ComputerActuatorState) => void;
  onAgentActivity?: (activity: AgentActivity) => void;
  log?: (line: string) => void;
  /** Waits inside batches. Default: a timer. */
  sleep?: (ms: number) => Promise<void>;
  now?: () => number;
}

/** What the parts of the computer actuator share: the surface, the runs on it, and who may go on. */
export class ComputerActuator {
  readonly driver: ComputerSurfaceDriver;
  readonly agents = new Agents();
  readonly runs = new Set<ComputerRun>();
  /** The run that is being served for each agent, by the agent's id. */
  readonly currents = new Map<string, ComputerRun>();
  /** Answers that the language server hasn't taken yet. */
  readonly answers = new Set<Promise<void>>();
  readonly sleep: (ms: number) => Promise<void>;
  readonly now: () => number;
  registration: Registration<typeof ComputerHelloSchema> | undefined;
  enabled = true;
  /** The ack of the current stream, by which streams are told apart. Absent while disconnected. */
  stream: SubscribeAck | undefined;
  /** The surface serves several agents side by side. */
  isMultiAgent = false;
  pause: Pause | undefined;
  /** The language server's limits for answers. */
  limits: ActuatorLimits | undefined;
  /** Resolves when the language server knows all that the user did to the agents, or can't be told. */
  controlReported: Promise<unknown> = Promise.resolve();
  readonly #options: ComputerActuatorOptions;
  /** The run that the user's pointer and keyboard belong to. */
  #pointerHolder: ComputerRun | undefined;
  /** The whole surface is fenced because of one agent, as it served one at a time then. */
  #isFencedForOne = false;

  constructor(options: ComputerActuatorOptions) {
    this.#options = options;
    this.driver = options.driver;
    this.sleep = options.sleep ?? ((ms) => new Promise((resolve) => setTimeout(resolve, ms)));
    this.now = options.now ?? Date.now;
  }

  log(text: string): void {
    (this.#options.log ?? console.log)(`[ComputerActuator] ${text}`);
  }

  /** Why a run may not go on, as the model reads it. What the user did comes before other reasons. */
  fenceOf(run: ComputerRun): string | undefined {
    const pause = run.pause ?? this.pause;
    if (pause) {
      return pause.status === ActuatorStatus.USER_STOP
        ? ERR_TEXT.USER_STOP
        : ERR_TEXT.USER_TAKEOVER;
    }
    const fences = [run.agentFence, this.agents.fenceOf(run.actor.id)];
    if (fences.includes('stopped')) return ERR_TEXT.AGENT_STOPPED;
    if (fences.includes('paused')) return ERR_TEXT.AGENT_PAUSED;
    return this.isAbandoned(run) ? ERR_TEXT.ABANDONED : undefined;
  }

  /** Also true of runs that were answered, whatever the surface still returns for them. */
  isAbandoned(run: ComputerRun): boolean {
    return run.abandoned || run.context.abandoned || !this.runs.has(run);
  }

  /** Gives up on a run, which still gets an answer. */
  abandon(run: ComputerRun, reason: string): void {
    if (run.abandoned) return;
    run.abandoned = true;
    this.log(`abandoning ${run.context.requestId}: ${reason}`);
    if (this.currents.get(run.actor.id) !== run) return;
    this.abortAgent(run.actor.id);
    this.syncArm();
    this.pushState();
  }

  abandonAll(reason: string): void {
    for (const run of this.runs) this.abandon(run, reason);
  }

  /** The part of the surface that an agent's fence covers. */
  scopeOf(actorId: string): AbortScope | undefined {
    return this.isMultiAgent ? { actorId } : undefined;
  }

  /** Fences an agent on the surface. Where that stops all agents, only while this one is at work. */
  abortAgent(actorId: string): void {
    if (!this.isMultiAgent && !this.currents.has(actorId)) return;
    this.#isFencedForOne ||= !this.isMultiAgent;
    this.driver.abort(this.scopeOf(actorId));
  }

  /** Lets an agent act on the surface again. */
  async clearAgent(actorId: string): Promise<void> {
    const scope = this.scopeOf(actorId);
    if (!scope || this.#isFencedForOne) {
      await this.driver.clearAbort();
      this.#isFencedForOne = false;
      // The lift may have overtaken a fence that was put up meanwhile.
      if (this.pause) this.driver.abort();
    }
    if (scope) await this.driver.clearAbort(scope);
  }

  /** Only one run at a time may use pointer and keyboard, on any surface. */
  claimPointer(run: ComputerRun): boolean {
    const holder = this.#pointerHolder;
    if (holder && holder !== run && !this.fenceOf(holder)) return false;
    this.#pointerHolder = run;
    return true;
  }

  releasePointer(run: ComputerRun): void {
    if (this.#pointerHolder === run) this.#pointerHolder = undefined;
  }

  /** Sleeps until the time is up, or the run or its script is over. */
  async interruptibleWait(ms: number, run: ComputerRun, ended = () => false): Promise<void> {
    for (let left = ms; left > 0 && !this.fenceOf(run) && !ended(); left -= WAIT_STEP_MS) {
      await this.sleep(Math.min(WAIT_STEP_MS, left));
    }
  }

  /** Resolves to whether the language server got the report. */
  async report(init: StatusReportInit): Promise<boolean> {
    if (!this.registration) return false;
    const detail = truncateUtf8(init.detail ?? '', ENVELOPE_LIMITS.maxDetailBytes);
    return this.registration.reportStatus({ ...init, detail });
  }

  /** Reports what the user did. Tries again, since an agent may wait forever for a report that got lost. */
  reportControl(init: StatusReportInit): Promise<void> {
    const told = this.#reportUntilTold(init);
    this.holdAnswers(told);
    return told;
  }

  /** An answer that tells of what the user did goes out after the report of it. */
  holdAnswers(until: Promise<void>): void {
    this.controlReported = this.controlReported.then(() => until);
  }

  async #reportUntilTold(init: StatusReportInit): Promise<void> {
    const { stream } = this;
    for (let tries = 1; this.isDue(init) && !(await this.report(init)); tries++) {
      // The next stream gets the report anyway.
      if (!stream || this.stream !== stream || tries === MAX_REPORT_TRIES) return;
      await this.sleep(backoffDelayMs(tries - 1, REPORT_BACKOFF));
    }
  }

  /** False if the user has done something else to the agent since: that was reported already. */
  isDue({ status, rootConversationId: id }: StatusReportInit): boolean {
    return !id || this.agents.takeovers.has(id) === (status === ActuatorStatus.USER_TAKEOVER);
  }

  active(): boolean {
    const isLive = (run: ComputerRun) => !run.pause && !this.isAbandoned(run);
    return this.agents.owners.size > 0 || [...this.runs].some(isLive);
  }

  /** Real input only counts as a takeover while agents work with the user's pointer. */
  get guardsInput(): boolean {
    return this.enabled && !this.pause && this.agents.foreground.size > 0 && this.active();
  }

  syncArm(): void {
    this.driver.setTakeoverArmed(this.guardsInput);
  }

  state(): ComputerActuatorState {
    const { agents, pause } = this;
    return {
      agentActive: !pause && this.active(),
      paused: pause !== undefined,
      ...(pause && {
        pauseCause: pause.status === ActuatorStatus.USER_STOP ? 'user_stop' : 'user_takeover',
      }),
      connected: this.stream !== undefined,
      mode: agents.foreground.size > 0 ? 'foreground' : 'background',
      appName: agents.appName,
      agents: agents.list(),
    };
  }

  pushState(): void {
    // Without waiting for the next check of its fence, until which a script could do much.
    for (const run of this.runs) if (run.script && this.fenceOf(run)) run.script.abort();
    this.#options.onState?.(this.state());
  }

  /** Why a request may not begin, if so. Otherwise its agent is listed from now on. */
  admit(request: ComputerRequest, run: ComputerRun): string | undefined {
    const fence = this.fenceOf(run);
    const isTakenOver = fence === ERR_TEXT.AGENT_PAUSED && this.agents.takeovers.has(run.actor.id);
    if (!fence || (isTakenOver && !this.isAbandoned(run))) this.noteAgent(run, request);
    return fence;
  }

  noteAgent({ actor, rootConversationId }: ComputerRun, request: ComputerRequest): void {
    if (this.agents.rows.has(actor.id)) return;
    const mode = isForegroundBatch(request) ? 'foreground' : 'background';
    const lastActivityMs = this.now();
    this.agents.rows.set(actor.id, {
      actor,
      rootConversationId,
      mode,
      appName: '',
      lastActivityMs,
    });
    this.pushState();
  }

  /** An agent's mode follows its batches. Mere waiting changes nothing. */
  followMode(request: ComputerRequest, { actor }: ComputerRun): void {
    if (isForegroundBatch(request)) this.agents.foreground.add(actor.id);
    else if (hasBackgroundAction(request)) this.agents.foreground.delete(actor.id);
    this.syncArm();
    this.pushState();
  }

  setAppName(name: string): void {
    const appName = truncateUtf8(name, MAX_APP_NAME_BYTES);
    if (appName === this.agents.appName) return;
    this.agents.appName = appName;
    this.pushState();
  }

  activity(run: ComputerRun, event: ActivityEvent): void {
    const { actor, rootConversationId } = run;
    // The agent's row was removed when the run was cut off, and must not come back.
    if ((run.pause || this.isAbandoned(run)) && !this.agents.rows.has(actor.id)) return;
    const activity = { ...event, actor: { ...actor }, rootConversationId };
    this.agents.noteActivity({ ...activity, actor }, this.now());
    this.pushState();
    try {
      this.#options.onAgentActivity?.(activity);
    } catch (error) {
      this.log(`onAgentActivity failed: ${error}`);
    }
  }
}
