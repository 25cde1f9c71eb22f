import { create } from '@bufbuild/protobuf';
import type { ActuatorClient } from '../actuator/client.ts';
import type {
  ActuatorHandler,
  ActuatorNotice,
  HelloResult,
  IncomingRequest,
  RequestContext,
} from '../actuator/contract.ts';
import {
  ActuatorErrorCode,
  ActuatorStatus,
  type SubscribeAck,
} from '../actuator/proto/gen/actuator_pb.js';
import {
  ComputerHelloSchema,
  type ComputerRequest,
  ComputerRequestSchema,
  ComputerResultSchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import { atMostIn } from '../util/rateLimits.ts';
import { within } from '../util/within.ts';
import { ComputerActuator, type ComputerActuatorOptions, type ComputerRun } from './actuator.ts';
import { Advertisement, type AdvertisementOptions } from './advertisement.ts';
import { actorOf } from './agents.ts';
import { Batch, type BatchOutput } from './batch.ts';
import type { SurfaceUserInput } from './driver/contract.ts';
import { ERR_TEXT, failure } from './errors.ts';
import { COMPUTER_ACTUATOR_TYPE, COMPUTER_ACTUATOR_TYPE_VERSION } from './limits.ts';
import { ScriptExecution, type ScriptModeOptions } from './scripts/execution.ts';
import { holdsFence, StopCycle } from './stopCycle.ts';
import { UserControl } from './userControl.ts';

/** How long `dispose` waits for the server to take the last answers. */
const LAST_ANSWERS_MS = 2000;
/** Logged lines about streams: a server that closes each at once would fill the log. */
const MAX_STREAM_LINES_PER_HOUR = 40;

export interface ComputerActuatorHandlerOptions
  extends ComputerActuatorOptions,
    Omit<AdvertisementOptions, 'script'>,
    ScriptModeOptions {
  onStreamLost?: (reason: string) => void;
}

type Request = IncomingRequest<typeof ComputerRequestSchema>;
type Context = RequestContext<typeof ComputerResultSchema>;

/** Serves the agents' desktop actions: takes the requests in, runs them in order, and answers each. */
export class ComputerActuatorHandler
  implements
    ActuatorHandler<
      typeof ComputerHelloSchema,
      typeof ComputerRequestSchema,
      typeof ComputerResultSchema
    >
{
  readonly actuatorType = COMPUTER_ACTUATOR_TYPE;
  readonly actuatorTypeVersion = COMPUTER_ACTUATOR_TYPE_VERSION;
  readonly actuatorId: string;
  readonly schemas = {
    hello: ComputerHelloSchema,
    request: ComputerRequestSchema,
    result: ComputerResultSchema,
  };
  readonly control: UserControl;
  readonly stopCycle: StopCycle;
  readonly advertisement: Advertisement;

  readonly #actuator: ComputerActuator;
  readonly #options: ComputerActuatorHandlerOptions;
  /** Resolves after the latest request of each agent, by the agent's id. */
  readonly #queues = new Map<string, Promise<void>>();
  readonly #unsubscribers: (() => void)[] = [];
  readonly #mayLogStream = atMostIn(3_600_000, MAX_STREAM_LINES_PER_HOUR);
  /** Set while the kill switch has taken the actuator off the client. */
  #unsubscribed: Promise<void> | undefined;

  constructor(options: ComputerActuatorHandlerOptions) {
    this.actuatorId = options.driver.surfaceId;
    this.#options = options;
    this.#actuator = new ComputerActuator(options);
    this.control = new UserControl(this.#actuator);
    this.stopCycle = new StopCycle(this.#actuator, this.control);
    this.advertisement = new Advertisement(this.#actuator, options);
  }

  /** To be called before the client starts. */
  register(client: ActuatorClient): void {
    const actuator = this.#actuator;
    const { driver } = actuator;
    actuator.registration = client.register(this);
    const onExecutorEvent = driver.onExecutorEvent?.((event) =>
      this.advertisement.onExecutorEvent(event),
    );
    this.#unsubscribers.push(
      driver.onUserInput((input) => this.#onUserInput(input)),
      ...(onExecutorEvent ? [onExecutorEvent] : []),
    );
    actuator.pushState();
    actuator.log(`registered as ${this.actuatorId}`);
  }

  state() {
    return this.#actuator.state();
  }

  hello(): Promise<HelloResult<typeof ComputerHelloSchema>> {
    return this.advertisement.hello();
  }

  onSubscribed(ack: SubscribeAck): void {
    if (this.#isLeaving) return;
    const actuator = this.#actuator;
    actuator.stream = ack;
    actuator.limits = ack.limits;
    this.#logStream(`subscribed${holdsFence(ack) ? ' (LS fence active)' : ''}`);
    this.stopCycle.onSubscribed(ack);
    actuator.pushState();
  }

  /** Runs go on: their answers may go out on the next stream. */
  onStreamLost(reason: string): void {
    const actuator = this.#actuator;
    actuator.stream = undefined;
    this.#logStream(`stream lost: ${reason}`);
    for (const run of actuator.runs) {
      if (run.context.abandoned) actuator.abandon(run, 'stream lost');
    }
    const { foreground } = actuator.agents;
    const atWork = foreground.intersection(actuator.currents);
    actuator.agents.endLeases();
    // These agents still use the pointer and the keyboard, which the user can take back.
    for (const id of atWork) foreground.add(id);
    actuator.syncArm();
    actuator.pushState();
    this.#options.onStreamLost?.(reason);
  }

  /** The language server leases the desktop to an agent, or takes the lease back. */
  onNotice(notice: ActuatorNotice): void {
    if (!('leaseStatus' in notice) || this.#isLeaving) return;
    const { agentActive, pausedByUser, ownerConversationId: owner } = notice.leaseStatus;
    const actuator = this.#actuator;
    const { owners, takeovers } = actuator.agents;
    if (agentActive) {
      owners.add(owner);
      const takeover = takeovers.get(owner);
      if (takeover) takeover.leaseEnded = false;
    } else {
      actuator.agents.endLeases(owner);
    }
    this.control.reportTakeover(owner);
    if (owners.size === 0) actuator.setAppName('');
    // Paused by the user, the language server still waits for the answers under way.
    if (!agentActive && !pausedByUser && !actuator.pause) {
      for (const run of actuator.runs) {
        if (!owner || run.actor.id === owner) actuator.abandon(run, 'lease ended');
      }
    }
    actuator.syncArm();
    actuator.pushState();
  }

  onRequest(request: Request, context: Context): void {
    const actuator = this.#actuator;
    const { agents, runs, isMultiAgent, pause } = actuator;
    const actor = actorOf(request);
    if (request.rillowId) {
      agents.noteConversation(actor.id);
      this.control.reportTakeover(actor.id);
    }
    // The language server waits for one request of an agent at most, or of all agents together.
    for (const run of runs) {
      if (run.actor.id !== actor.id && (isMultiAgent || !run.singleAgent)) continue;
      actuator.abandon(run, `superseded by ${request.requestId}`);
    }
    const run: ComputerRun = {
      context,
      actor,
      rootConversationId: request.rootConversationId,
      stream: actuator.stream,
      deadlineMs: request.deadlineUnixMs,
      singleAgent: !isMultiAgent,
      abandoned: false,
      pause,
      agentFence: agents.fenceOf(actor.id),
      settled: Promise.resolve(),
    };
    runs.add(run);
    context.signal.addEventListener('abort', () => actuator.abandon(run, 'abandoned by the SDK'));
    if (this.#isLeaving) actuator.abandon(run, 'disabled');
    actuator.syncArm();
    actuator.pushState();
    this.#enqueue(request, run);
  }

  /** Follows the kill switch: takes the actuator off the client, or puts it back. */
  async setEnabled(on: boolean): Promise<void> {
    const actuator = this.#actuator;
    const { registration } = actuator;
    if (!registration || on === actuator.enabled) return;
    actuator.enabled = on;
    if (!on) {
      actuator.log('disabled; unsubscribing (GOING_AWAY)');
      actuator.abandonAll('disabled');
      actuator.stream = undefined;
      actuator.agents.endLeases();
      actuator.syncArm();
      actuator.pushState();
      this.#unsubscribed ??= registration.unsubscribe();
      return this.#unsubscribed;
    }
    actuator.log('enabled; resubscribing');
    await this.#unsubscribed;
    if (!actuator.enabled || !this.#unsubscribed || !actuator.registration) return;
    this.#unsubscribed = undefined;
    registration.resubscribe();
  }

  /** Resolves after the last answer. Neither the surface nor the host is called after that. */
  async dispose(): Promise<void> {
    const actuator = this.#actuator;
    const { registration } = actuator;
    actuator.abandonAll('disposed');
    actuator.agents.owners.clear();
    actuator.syncArm();
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
    actuator.enabled = false;
    actuator.stream = undefined;
    actuator.registration = undefined;
    await registration?.unsubscribe();
    await Promise.all([...this.#queues.values(), this.stopCycle.proceed(), this.control.settled()]);
    await within(LAST_ANSWERS_MS, Promise.all(actuator.answers));
  }

  /** The actuator is off the client, which may still connect to say so. */
  get #isLeaving(): boolean {
    return this.#unsubscribed !== undefined || !this.#actuator.registration;
  }

  #logStream(text: string): void {
    if (this.#mayLogStream()) this.#actuator.log(text);
  }

  #enqueue(request: Request, run: ComputerRun): void {
    const actuator = this.#actuator;
    const { id } = run.actor;
    const earlier = actuator.isMultiAgent ? [this.#queues.get(id)] : [...this.#queues.values()];
    run.settled = Promise.all(earlier)
      .then(() => this.#serve(request, run))
      .finally(() => {
        actuator.runs.delete(run);
        if (this.#queues.get(id) === run.settled) {
          this.#queues.delete(id);
          // The agent's lease ended with that stream, and the next server may not know of the agent.
          const { agents, stream } = actuator;
          if (run.stream !== stream && !agents.owners.has(id)) agents.endLeases(id);
        }
        actuator.syncArm();
        actuator.pushState();
      })
      .catch((error) => actuator.log(`request ${request.requestId}: ${error}`));
    this.#queues.set(id, run.settled);
  }

  async #serve({ requestId, payload }: Request, run: ComputerRun): Promise<void> {
    const actuator = this.#actuator;
    const { currents } = actuator;
    currents.set(run.actor.id, run);
    const { result, blob, extraBlobs = [] } = await this.#execute(payload, run);
    if (currents.get(run.actor.id) === run) currents.delete(run.actor.id);
    actuator.releasePointer(run);

    const { errorCode } = result;
    if (errorCode === 'USER_TAKEOVER' && !actuator.fenceOf(run)) {
      const detail = 'the surface reported a takeover during the batch';
      void this.stopCycle.userStop(ActuatorStatus.USER_TAKEOVER, detail);
    }
    // The language server must know what the user did before it reads of it here.
    if (run.pause || errorCode === 'USER_TAKEOVER' || errorCode === 'AGENT_PAUSED') {
      await actuator.controlReported;
    }
    const isAbandoned = actuator.fenceOf(run) === ERR_TEXT.ABANDONED;
    if (isAbandoned) actuator.log(`${requestId} abandoned (${result.error})`);
    const delivered = isAbandoned
      ? run.context.fail(ActuatorErrorCode.ABANDONED, ERR_TEXT.ABANDONED)
      : run.context.fulfill(result, blob ? [blob, ...extraBlobs] : extraBlobs);
    // The agent's next request doesn't wait for a server that is slow to take this one's answer.
    const answer = delivered.then((outcome) => {
      actuator.answers.delete(answer);
      if (outcome.status === 'delivered') return;
      actuator.log(`Fulfill ${requestId}: ${JSON.stringify(outcome)}`);
    });
    actuator.answers.add(answer);
  }

  async #execute(request: ComputerRequest, run: ComputerRun): Promise<BatchOutput> {
    const actuator = this.#actuator;
    try {
      // An earlier request that was given up has left its fence on the surface.
      if (!actuator.fenceOf(run)) {
        await actuator.clearAgent(run.actor.id);
      }
      const { advertisement } = this;
      const execution = request.script
        ? new ScriptExecution(actuator, advertisement, this.#options, request, run)
        : new Batch(actuator, advertisement, request, run);
      return await execution.run();
    } catch (error) {
      const text = actuator.fenceOf(run) ?? `ACTION_FAILED: ${error}`;
      return { result: create(ComputerResultSchema, failure(text)) };
    }
  }

  #onUserInput({ reason, observedAtMs }: SurfaceUserInput): void {
    const actuator = this.#actuator;
    if (actuator.guardsInput) {
      const detail = `real input: ${reason}`;
      void this.stopCycle.userStop(ActuatorStatus.USER_TAKEOVER, detail, observedAtMs);
    } else if (!actuator.pause) {
      // The surface fences itself whenever it sees input.
      actuator.driver
        .clearAbort()
        .catch((error) => actuator.log(`the fence after user input stays up: ${error}`));
    }
  }
}
