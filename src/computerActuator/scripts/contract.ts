import type { ChildProcess, SpawnOptions } from 'node:child_process';

export const MAX_SCRIPT_TIMEOUT_MS = 120_000;

/** Gets sizes, counts and codes only, never anything that the script says. */
type ScriptLog = (event: string, fields: Record<string, string | number | boolean>) => void;

export interface ScriptRunnerOptions {
  binaryPath: string;
  log?: ScriptLog;
  spawnFn?: (path: string, args: string[], options: SpawnOptions) => ChildProcess;
  /** Resolves with a process's resident memory, if that can be told. */
  rssBytes?: (pid: number) => Promise<number | undefined>;
  allowedScriptErrorCodes?: ReadonlySet<unknown>;
}

export interface ScriptRunOptions {
  timeoutMs?: number;
  /** The abort reason may hold the `code` and the `message` that the run ends with. */
  signal?: AbortSignal;
  onRpc: (
    method: string,
    params: Record<string, unknown>,
    id: number,
  ) => ScriptRpcAnswer | Promise<ScriptRpcAnswer>;
}

export interface ScriptFault {
  code: string;
  message: string;
}

/** The script goes on with a result or with an error that it may catch, or the run ends here. */
export type ScriptRpcAnswer =
  { result: Record<string, unknown> } | { error: ScriptFault } | { kill: ScriptFault };

export type ScriptOutcome =
  | { ok: true; valueJson: string }
  | (ScriptFault & {
      ok: false;
      /** The child was killed to end the run. */
      killed: boolean;
      stack?: string;
    });

export interface ScriptDiagnostics {
  sourceBytes: number;
  /** Tells sources apart without showing them. */
  sourceSha256Prefix: string;
  durationMs: number;
  rpcCount: number;
  stderrBytes: number;
  stderrHead: string;
  exitCode: number | null;
  exitSignal: NodeJS.Signals | null;
}
