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

export type WorkerErrorCode =
  'FACADE_ERROR' | 'SYNTAX_ERROR' | 'RUNTIME_ERROR' | 'SERIALIZATION_ERROR';

export type JailOutcome =
  { ok: true; value?: unknown } | { ok: false; errorCode: string; errorMessage: string };
