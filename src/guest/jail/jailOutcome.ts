/** The outcome of a run, as the Hub page gets it. */
import { isRecord } from '../../util/isRecord.ts';
import { MAX_SCRIPT_JAIL_ERROR_MESSAGE_LENGTH } from './jailCode.ts';
import type { WorkerErrorCode } from './jailMessages.ts';

type ScriptJailErrorCode =
  | WorkerErrorCode
  | 'SANDBOX_UNAVAILABLE'
  | 'INVALID_REQUEST'
  | 'RESOURCE_LIMIT'
  | 'SCRIPT_ABORTED'
  | 'TIMEOUT'
  | 'JAIL_CRASHED'
  | 'INTERNAL_ERROR';

export type ScriptJailOutcome =
  | { ok: true; value?: unknown }
  | { ok: false; errorCode: ScriptJailErrorCode; errorMessage: string };

/** Error codes that a jail page may report. Only the main process sets the others. */
const WORKER_ERROR_CODES: ReadonlySet<unknown> = new Set<WorkerErrorCode>([
  'FACADE_ERROR',
  'SYNTAX_ERROR',
  'RUNTIME_ERROR',
  'SERIALIZATION_ERROR',
]);

export const failResult = (
  errorCode: ScriptJailErrorCode,
  errorMessage: string,
): ScriptJailOutcome => ({
  ok: false,
  errorCode,
  errorMessage: errorMessage.slice(0, MAX_SCRIPT_JAIL_ERROR_MESSAGE_LENGTH),
});

/** Checks a jail page's answer, which the model's script may have forged. */
export function checkedOutcome(answer: unknown): ScriptJailOutcome {
  if (!isRecord(answer)) {
    return failResult('JAIL_CRASHED', 'Script jail returned an invalid bootstrap response');
  }
  const { ok, value, errorCode, errorMessage } = answer;
  if (ok === true) return value === undefined ? { ok } : { ok, value };
  return failResult(
    WORKER_ERROR_CODES.has(errorCode) ? (errorCode as WorkerErrorCode) : 'RUNTIME_ERROR',
    (typeof errorMessage === 'string' && errorMessage) || 'Script execution failed',
  );
}

/** Keeps the first outcome that is offered. Later ones are mostly consequences of it. */
export class OutcomeLatch {
  outcome: ScriptJailOutcome | undefined;
  readonly #settled = Promise.withResolvers<ScriptJailOutcome>();

  get settled(): Promise<ScriptJailOutcome> {
    return this.#settled.promise;
  }

  offer = (outcome: ScriptJailOutcome): void => {
    this.outcome ??= outcome;
    this.#settled.resolve(this.outcome);
  };
}
