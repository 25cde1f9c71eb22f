/** Messages between the main process, the jail page and its worker. */

/** The type of the message with which the jail page's script asks its preload script for the run's port. */
export const JAIL_READY_MESSAGE_TYPE = 'vmr-script-jail-ready';

/** The two scripts of one run, as source text. */
export interface JailScripts {
  /** Evaluates to a function that creates the `page` object for the model's script. */
  pageFacadeBundle: string;
  /** The body of an asynchronous function, written by the model. */
  modelScript: string;
}

export interface JailBootstrapConfig extends JailScripts {
  portMessageType: string;
  maxResultBytes: number;
  maxErrorLength: number;
  workerCode: string;
}

/**
 * Maximum nesting of a returned value. Electron silently drops values with more than a thousand levels on their
 * way to a page.
 */
const MAX_LEVELS = 900;

export const isTooDeep = (value: unknown, levels = MAX_LEVELS): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((inner) => isTooDeep(inner, levels - 1)));

export type WorkerErrorCode =
  'FACADE_ERROR' | 'SYNTAX_ERROR' | 'RUNTIME_ERROR' | 'SERIALIZATION_ERROR';

export type JailOutcome =
  { ok: true; value?: unknown } | { ok: false; errorCode: string; errorMessage: string };
