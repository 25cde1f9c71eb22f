import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { endWithApplication } from '../../util/childProcesses.ts';
import { isRecord } from '../../util/isRecord.ts';

const ONE_SHOT_PROBE_TIMEOUT_MS = 5000;

/** What macOS lets the application do. */
export interface HelperGrants {
  accessibility: boolean;
  screen_recording: boolean;
}

/** The grants as booleans. One that can't be read counts as missing. */
export function checkedGrants(read: () => HelperGrants): HelperGrants {
  try {
    const { accessibility, screen_recording } = read();
    return {
      accessibility: accessibility === true,
      screen_recording: screen_recording === true,
    };
  } catch {
    return { accessibility: false, screen_recording: false };
  }
}

/** A helper's description of itself and of the desktop. Its fields aren't checked yet. */
export type SurfaceInformation = Record<string, unknown>;

/**
 * Runs the helper just for its description of the desktop. It must not check any grant itself: even a check
 * by a new process can make macOS alert the user.
 */
export async function probeHelperOnce(
  binaryPath: string,
  env: NodeJS.ProcessEnv,
  timeoutMs = ONE_SHOT_PROBE_TIMEOUT_MS,
): Promise<SurfaceInformation> {
  const call = promisify(execFile)(binaryPath, ['probe', '--no-tcc'], {
    env,
    timeout: timeoutMs,
    killSignal: 'SIGKILL',
  });
  endWithApplication(call.child, 'SIGKILL');
  const { stdout } = await call;
  const information: unknown = JSON.parse(stdout.trim().split('\n').at(-1) ?? '');
  const grants = isRecord(information) && isRecord(information.grants) ? information.grants : {};
  const { accessibility, screen_recording: screenRecording } = grants;
  if (typeof accessibility !== 'boolean' || typeof screenRecording !== 'boolean') {
    throw new Error('helper probe: no grants in its output');
  }
  return { ...(information as SurfaceInformation), ok: true };
}

interface IdleHelperProbeOptions {
  probeOnce: () => Promise<SurfaceInformation>;
  /** The grants of the application, which the helper shares. */
  hubGrants: () => HelperGrants;
  /** Describes the desktop if the helper can't. */
  fallback: () => SurfaceInformation;
}

/** Describes the desktop while no helper runs, so that none has to start before an agent needs it. */
export class IdleHelperProbe {
  readonly #options: IdleHelperProbeOptions;
  #running: Promise<SurfaceInformation> | undefined;
  #isFailing = false;

  constructor(options: IdleHelperProbeOptions) {
    this.#options = options;
  }

  /** Calls at the same time share one run of the helper. */
  probe(): Promise<SurfaceInformation> {
    this.#running ??= this.#probe().finally(() => {
      this.#running = undefined;
    });
    return this.#running;
  }

  async #probe(): Promise<SurfaceInformation> {
    const { probeOnce, hubGrants, fallback } = this.#options;
    try {
      const information = await probeOnce();
      this.#isFailing = false;
      return { ...information, grants: checkedGrants(hubGrants) };
    } catch (error) {
      if (!this.#isFailing) {
        console.warn('[ComputerUse] helper probe failed; reporting the Hub grants:', error);
      }
      this.#isFailing = true;
      return fallback();
    }
  }
}
