/*
 * Validates what a page sends to start a run, and turns its requested time limit into one that a
 * timer can use.
 */
import { isRecord } from '../../util/isRecord.ts';
import type { JailScripts } from './jailMessages.ts';

export const DEFAULT_SCRIPT_JAIL_TIMEOUT_MS = 30_000;
export const MIN_SCRIPT_JAIL_TIMEOUT_MS = 50;
export const MAX_SCRIPT_JAIL_TIMEOUT_MS = 30_000;

export interface ScriptJailRequest extends JailScripts {
  /** Chosen by the Hub page, a new one for each run. */
  jailId: string;
  timeoutMs?: unknown;
}

/**
 * In this pattern `$` matches only at the very end, so an id with a trailing line break is
 * refused.
 */
export const isValidJailId = (id: unknown): id is string =>
  typeof id === 'string' && /^[A-Za-z0-9._:-]{1,128}$/.test(id);

/** The reason why the request is invalid. Undefined for a valid one. */
export function faultOfRequest(
  request: unknown,
  isTaken: (jailId: string) => boolean,
): string | undefined {
  if (!isRecord(request)) return 'Request payload must be an object';
  const { jailId, pageFacadeBundle, modelScript } = request;
  if (!isValidJailId(jailId)) return 'jailId must be a valid non-empty identifier';
  // Needs the id check above, so that `isTaken` and the message get only well-formed ids.
  if (isTaken(jailId)) return `Duplicate active jailId: ${jailId}`;
  if (typeof pageFacadeBundle !== 'string' || !pageFacadeBundle.trim()) {
    return 'pageFacadeBundle must be a non-empty string';
  }
  return typeof modelScript === 'string' ? undefined : 'modelScript must be a string';
}

export function resolveScriptJailTimeoutMs({ timeoutMs }: { timeoutMs?: unknown }): number {
  // `Number.isFinite` doesn't convert its argument, so this also covers text and a missing value.
  // Of the rest, 1234.9 becomes 1234, 10 is raised to 50 and 45,000 is lowered to 30,000.
  if (!Number.isFinite(timeoutMs)) return DEFAULT_SCRIPT_JAIL_TIMEOUT_MS;
  const whole = Math.floor(timeoutMs as number);
  return Math.min(Math.max(whole, MIN_SCRIPT_JAIL_TIMEOUT_MS), MAX_SCRIPT_JAIL_TIMEOUT_MS);
}
