import { create } from '@bufbuild/protobuf';
import type { StatusReportInit } from './contract.ts';
import { clampDetail } from './limits.ts';
import { type Link, service } from './link.ts';
import {
  ActuatorStatus,
  type ActuatorStatusReport,
  ActuatorStatusReportSchema,
} from './proto/gen/actuator_pb.js';

/** Timeout of an Update call and of a live report. */
export const CONTROL_RPC_TIMEOUT_MS = 10_000;
/** Timeout of a repeated report. Short, so that a slow server can't hold live reports back for long. */
const REPLAY_RPC_TIMEOUT_MS = 3000;
/** Most pauses that are reported one by one. */
const MAX_FENCES = 256;

const { HEALTHY, DEGRADED, USER_TAKEOVER, USER_STOP, USER_RESUME, GOING_AWAY } = ActuatorStatus;

/** Health and the user's control are remembered apart; other statuses aren't remembered. */
function statusDimension(status: ActuatorStatus): 'health' | 'control' | undefined {
  switch (status) {
    case HEALTHY:
    case DEGRADED:
      return 'health';
    case USER_TAKEOVER:
    case USER_STOP:
    case USER_RESUME:
      return 'control';
    default:
      return undefined;
  }
}

const isPause = ({ status }: ActuatorStatusReport) =>
  status === USER_TAKEOVER || status === USER_STOP;
const isControl = ({ status }: ActuatorStatusReport) => statusDimension(status) === 'control';

const keyOf = ({ status, rootConversationId }: ActuatorStatusReport) =>
  `${statusDimension(status)}\0${rootConversationId}`;

interface Job {
  report: ActuatorStatusReport;
  /** The only session that may get the report. Absent: the one at that time. */
  sessionToken?: string;
  replay: boolean;
  done: (delivered: boolean) => void;
}

/**
 * What an actuator reports about its health and the user's control over it. The latest report of
 * each kind and scope is remembered, and told again to every new session.
 */
export class StatusReports {
  readonly #link: Link;
  /** The latest report of each kind and conversation, in the order of writing. */
  readonly #remembered = new Map<string, ActuatorStatusReport>();
  /** There were too many pauses to report one by one, so the whole actuator is reported as paused. */
  #collapsed = false;
  #lastObservedMs = 0;
  #initialStatus: ActuatorStatusReport | undefined;
  readonly #live: Job[] = [];
  readonly #replays: Job[] = [];
  #pumping = false;

  constructor(link: Link) {
    this.#link = link;
  }

  async report(init: StatusReportInit): Promise<boolean> {
    const report = this.#remember(this.#make(init));
    const { sessionToken, unsubscribed } = this.#link;
    return report && sessionToken && !unsubscribed ? this.#send({ report, replay: false }) : false;
  }

  async sayGoodbye(sessionToken: string): Promise<void> {
    const report = this.#make({ status: GOING_AWAY });
    await this.#send({ report, replay: false, sessionToken });
  }

  /** The status that a new Subscribe opens with: a report is newer than the Hello's own. */
  initialStatus(fromHello?: StatusReportInit): ActuatorStatusReport | undefined {
    const reported = this.#remembered.get('health\0');
    const usable = fromHello && statusDimension(fromHello.status) === 'health';
    this.#initialStatus = reported ?? (usable ? this.#make(fromHello) : undefined);
    return this.#initialStatus;
  }

  /** The pauses in force: a new session starts with them. */
  fences(): ActuatorStatusReport[] {
    return [...this.#remembered.values()].filter(isPause);
  }

  /** What a new session is told again: all but its initial status. */
  replayable(): ActuatorStatusReport[] {
    return [...this.#remembered.values()].filter((report) => report !== this.#initialStatus);
  }

  async replay(reports: readonly ActuatorStatusReport[]): Promise<void> {
    const { sessionToken } = this.#link;
    for (const report of reports) {
      if (!this.#link.active || this.#link.sessionToken !== sessionToken) return;
      await this.#send({ report, replay: true });
    }
  }

  #make(init: StatusReportInit): ActuatorStatusReport {
    // Never steps back, whatever happens to the wall clock.
    const now = Math.floor(performance.timeOrigin + performance.now());
    this.#lastObservedMs = Math.max(now, this.#lastObservedMs + 1);
    return create(ActuatorStatusReportSchema, {
      ...init,
      detail: clampDetail(init.detail ?? '', this.#link.limits),
      observedAtUnixMs: BigInt(this.#lastObservedMs),
    });
  }

  /** Returns the report that the server must get, if any. */
  #remember(report: ActuatorStatusReport): ActuatorStatusReport | undefined {
    if (!statusDimension(report.status)) return report;
    if (report.status === USER_RESUME) {
      if (!report.rootConversationId) this.#forgetControl();
      // The resume of one conversation can't lift the fence that stands for all.
      else if (this.#collapsed) return undefined;
    }
    if (this.#collapsed && isPause(report)) return this.#collapse([...this.fences(), report]);
    this.#write(report);
    this.#trimResumes();
    const fences = this.fences();
    return fences.length > MAX_FENCES ? this.#collapse(fences) : report;
  }

  /** Puts one fence over the whole actuator in the place of all. */
  #collapse(fences: ActuatorStatusReport[]): ActuatorStatusReport {
    const latest = fences.at(-1)!;
    const stopped = fences.some(({ status }) => status === USER_STOP);
    this.#forgetControl();
    this.#collapsed = true;
    return this.#write({
      ...latest,
      status: stopped ? USER_STOP : latest.status,
      rootConversationId: '',
    });
  }

  /** Drops the oldest undelivered resumes if there are too many reports: fences matter more. */
  #trimResumes(): void {
    const controls = [...this.#remembered.values()].filter(isControl);
    const resumes = controls.filter(({ status }) => status === USER_RESUME);
    for (const resume of resumes.slice(0, Math.max(0, controls.length - MAX_FENCES))) {
      this.#remembered.delete(keyOf(resume));
    }
  }

  #write(report: ActuatorStatusReport): ActuatorStatusReport {
    const key = keyOf(report);
    this.#remembered.delete(key);
    this.#remembered.set(key, report);
    return report;
  }

  #forgetControl(): void {
    this.#collapsed = false;
    for (const [key, report] of this.#remembered) {
      if (isControl(report)) this.#remembered.delete(key);
    }
  }

  /** Resolves to whether the report was delivered. */
  #send(job: Omit<Job, 'done'>): Promise<boolean> {
    return new Promise((done) => {
      (job.replay ? this.#replays : this.#live).push({ ...job, done });
      void this.#pump();
    });
  }

  /** One call at a time; live reports overtake the waiting replays. */
  async #pump(): Promise<void> {
    if (this.#pumping) return;
    this.#pumping = true;
    for (;;) {
      const job = this.#live.shift() ?? this.#replays.shift();
      if (!job) break;
      job.done(await this.#deliver(job));
    }
    this.#pumping = false;
  }

  async #deliver({ report, replay, sessionToken }: Job): Promise<boolean> {
    const { host, handler, label } = this.#link;
    const isLatest = () => this.#remembered.get(keyOf(report)) === report;
    if (replay && !(this.#link.active && isLatest())) return false;
    // A goodbye is void once the registration runs again or has another stream.
    if (sessionToken && (this.#link.active || this.#link.sessionToken !== sessionToken)) {
      return false;
    }
    const token = this.#link.sessionToken;
    if (!token) return false;
    const { actuatorType, actuatorId } = handler;
    try {
      await service(host).reportStatus(
        { actuatorType, actuatorId, sessionToken: token, status: report },
        { timeoutMs: replay ? REPLAY_RPC_TIMEOUT_MS : CONTROL_RPC_TIMEOUT_MS },
      );
    } catch (error) {
      const status = ActuatorStatus[report.status];
      host.logger.warn(
        `${label} ReportStatus(${status}) failed; it is replayed after the next subscribe`,
        error,
      );
      return false;
    }
    // A delivered resume has lifted its fence for good.
    if (report.status === USER_RESUME && isLatest() && this.#link.sessionToken === token) {
      this.#remembered.delete(keyOf(report));
    }
    return true;
  }
}
