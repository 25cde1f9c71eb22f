/** What the pieces of code within a jail page tell each other and the main process. */
export const READY_MESSAGE_TYPE = 'vmr-script-jail-ready';

/** The two texts of one run. */
export interface JailScripts {
  /** Evaluates to the function that makes the `page` of the model's script. */
  pageFacadeBundle: string;
  /** The body of an asynchronous function. */
  modelScript: string;
}

export interface JailBootstrapConfig extends JailScripts {
  portMessageType: string;
  maxResultBytes: number;
  maxErrorLength: number;
  workerCode: string;
}

/** Electron hands pages no value with more than a thousand levels, and never says so. */
const MAX_LEVELS = 900;

/** Whether a value made from JSON is nested too deeply to reach the Hub page. */
export const isTooDeep = (value: unknown, levels = MAX_LEVELS): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((inner) => isTooDeep(inner, levels - 1)));

export type WorkerErrorCode =
  'FACADE_ERROR' | 'SYNTAX_ERROR' | 'RUNTIME_ERROR' | 'SERIALIZATION_ERROR';

export type JailOutcome =
  { ok: true; value?: unknown } | { ok: false; errorCode: string; errorMessage: string };
