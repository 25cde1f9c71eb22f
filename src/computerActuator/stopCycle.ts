import type { StatusReportInit } from '../actuator/contract.ts';
import { ActuatorStatus, type SubscribeAck } from '../actuator/proto/gen/actuator_pb.js';
import { within } from '../util/within.ts';
import type { ComputerActuator, PauseStatus } from './actuator.ts';
import type { AbortScope } from './driver/contract.ts';
import type { UserControl } from './userControl.ts';

/** How long the fence stays up for the runs that it cut off to be answered. */
const FENCED_SETTLE_MS = 2000;

const { USER_STOP, USER_TAKEOVER, USER_RESUME } = ActuatorStatus;

interface QueuedReport extends StatusReportInit {
  /** The agent that the report is about. Empty: all agents. */
  rootConversationId: string;
  /** The client has the report and sends it with the next stream. */
  handed?: true;
  /** Releases the answers that wait for this report. */
  done?: () => void;
}

/** Whether the language server holds all agents back. */
export const holdsFence = ({ activePauses }: SubscribeAck) =>
  activePauses.some(
    ({ rootConversationId, status }) =>
      !rootConversationId && (status === USER_STOP || status === USER_TAKEOVER),
  );

/**
 * Ends the turn of every agent when the user stops them or takes the desktop: fences the surface,
 * tells the language server, waits for what was cut off to answer, lifts the fence and says so. The
 * reports go out strictly in order, each until the language server has it.
 */
export class StopCycle {
  readonly #actuator: ComputerActuator;
  readonly #control: UserControl;
  readonly #queue: QueuedReport[] = [];
  /** Agents whose takeover ended with the turn: their own fences are still up. */
  #released: { id: string; reported: boolean }[] = [];
  /** Resolves when the running loop ends. */
  #running: PromiseWithResolvers<void> | undefined;
  /** Resolves at the next pause. */
  #nextPause = Promise.withResolvers<void>();

  constructor(actuator: ComputerActuator, control: UserControl) {
    this.#actuator = actuator;
    this.#control = control;
  }

  /** Resolves when all is done, or when it has to wait for a stream. */
  async userStop(status: PauseStatus, detail: string, observedAtMs?: number): Promise<void> {
    const { pause, now } = this.#actuator;
    // A Stop says more than a takeover; the same again says nothing new.
    if (!pause || (status === USER_STOP && pause.status === USER_TAKEOVER)) {
      const text = `${detail} @${observedAtMs ?? now()}`;
      const { promise: told, resolve: done } = Promise.withResolvers<void>();
      this.#queue.push({ status, rootConversationId: '', detail: text, done });
      this.#actuator.holdAnswers(told);
      this.#fence(status, detail);
      this.#nextPause.resolve();
      this.#nextPause = Promise.withResolvers();
    }
    await this.proceed();
  }

  /** Does what is left to do, if anything. */
  proceed(): Promise<void> {
    if (this.#running) return this.#running.promise;
    this.#running = Promise.withResolvers();
    const { promise } = this.#running;
    void this.#run();
    return promise;
  }

  onSubscribed(ack: SubscribeAck): void {
    // A fence that is left over from before a restart would hold back all agents.
    if (!this.#pending && holdsFence(ack)) {
      this.#queueResume('actuator-wide fence lifted at subscribe');
    }
    void this.proceed();
  }

  get #pending(): boolean {
    return this.#queue.length > 0 || this.#actuator.pause !== undefined;
  }

  #fence(status: PauseStatus, detail: string): void {
    const actuator = this.#actuator;
    actuator.pause = { status };
    for (const run of actuator.runs) run.pause ??= actuator.pause;
    this.#released.push(...this.#control.endTakeovers());
    actuator.agents.endLeases();
    actuator.driver.abort();
    actuator.log(`paused: ${ActuatorStatus[status]} (${detail})`);
    actuator.syncArm();
    actuator.pushState();
  }

  /** Everything may have changed after each step, so each begins with a fresh look. */
  async #run(): Promise<void> {
    const actuator = this.#actuator;
    try {
      while (actuator.stream && this.#pending) {
        if (this.#queue.length > 0) await this.#sendFirst();
        else await this.#lift();
      }
    } catch (error) {
      actuator.log(`the user's stop is not finished: ${error}`);
    }
    const running = this.#running;
    this.#running = undefined;
    for (const { done } of this.#queue) done?.();
    if (!actuator.stream) this.#handOffline();
    running?.resolve();
  }

  async #sendFirst(): Promise<void> {
    const actuator = this.#actuator;
    const { stream } = actuator;
    const [report] = this.#queue;
    if (!report) return;
    await actuator.reportControl(report);
    report.done?.();
    // The report goes out again on the next stream.
    if (actuator.stream !== stream) return;
    this.#queue.shift();
    // The resume may have waited for long, while the user took over further agents.
    if (report.status === USER_RESUME && !report.rootConversationId) this.#queueTakeovers();
  }

  async #lift(): Promise<void> {
    const actuator = this.#actuator;
    await this.#fencedSettled();
    if (this.#queue.length > 0 || !actuator.stream) return;

    const { driver, pause, agents } = actuator;
    const lifted: AbortScope[] = [];
    await driver.clearAbort();
    for (const { id: actorId } of actuator.isMultiAgent ? this.#released : []) {
      if (agents.takeovers.has(actorId)) continue;
      await driver.clearAbort({ actorId });
      lifted.push({ actorId });
    }
    // If the executor had to be killed for that, the last runs are cut off only now.
    if (actuator.pause === pause) await this.#fencedSettled();
    if (actuator.pause !== pause || this.#queue.length > 0 || !actuator.stream) {
      // The lifts may have overtaken a newer fence.
      driver.abort();
      for (const scope of lifted) driver.abort(scope);
      return;
    }
    actuator.pause = undefined;
    this.#queueResume('stop handled; the LS ends the turn');
    actuator.syncArm();
    actuator.pushState();
    actuator.log('fence lifted');
  }

  /**
   * Waits for the answers of all runs that were cut off: one that came after the resume would make the
   * language server put its fence up again. A further pause ends the wait, as answers wait for its report.
   */
  async #fencedSettled(): Promise<void> {
    await within(FENCED_SETTLE_MS, Promise.race([this.#allAnswered(), this.#nextPause.promise]));
  }

  /** Resolves when all requests that the pause cut off are answered, also those that came during the wait. */
  async #allAnswered(): Promise<void> {
    const { runs, answers } = this.#actuator;
    for (;;) {
      const cutOff = [...runs].filter((run) => run.pause).map((run) => run.settled);
      if (cutOff.length + answers.size === 0) return;
      await Promise.all([...cutOff, ...answers]);
    }
  }

  #queueResume(detail: string): void {
    const { takeovers } = this.#actuator.agents;
    this.#queue.push({ status: USER_RESUME, rootConversationId: '', detail });
    for (const { id, reported } of this.#released) {
      if (!reported || takeovers.has(id)) continue;
      this.#queue.push({ status: USER_RESUME, rootConversationId: id, detail: 'turn ended' });
    }
    this.#released = [];
    this.#queueTakeovers();
  }

  /** Repeats the takeovers of single agents, which a resume of all agents has cleared on the server. */
  #queueTakeovers(): void {
    const isQueued = (id: string) =>
      this.#queue.some(
        (queued) => queued.status === USER_TAKEOVER && queued.rootConversationId === id,
      );
    for (const [id, { reported }] of this.#actuator.agents.takeovers) {
      if (!reported || isQueued(id)) continue;
      const detail = this.#control.takeoverDetail(id);
      this.#queue.push({ status: USER_TAKEOVER, rootConversationId: id, detail });
    }
  }

  /** Without a stream the client keeps the reports, so that the next one opens with them. */
  #handOffline(): void {
    for (const report of this.#queue) {
      if (report.handed || !this.#actuator.isDue(report)) continue;
      report.handed = true;
      void this.#actuator.report(report);
    }
  }
}
