import type { ActuatorClient } from '../actuator/client.ts';
import type { ComputerActuatorState } from '../computerActuator/actuator.ts';
import {
  type ComputerActuatorRegistration,
  registerComputerActuator,
} from '../computerActuator/registration.ts';
import type { ScriptModeRunner } from '../computerActuator/scriptExecution.ts';
import { ScriptRunner } from '../computerActuator/scriptRunner.ts';
import { AgentColors } from './agentColors.ts';
import { DesktopHelper } from './desktopHelper.ts';
import { logFocusEvents } from './focusEvents.ts';
import type { SurfaceInformation } from './helperProbe.ts';
import { confinementCap, KILL_SWITCH_POLL_MS, killSwitchEngaged } from './hostConfig.ts';
import { scriptSandboxVerified } from './scriptSelftest.ts';
import { MacComputerSurfaceDriver } from './surfaceDriver.ts';

type Log = (line: string) => void;

export interface DesktopHostOptions {
  client: ActuatorClient;
  /** For the log. */
  clientName?: string;
  helperPath: string;
  helperArgs?: string[];
  helperEnv?: NodeJS.ProcessEnv;
  /** Without it agents can't run scripts. */
  scriptPath?: string;
  /** Tells of the desktop as long as no agent has needed the helper. */
  idleProbe?: () => Promise<SurfaceInformation>;
  killSwitch?: () => boolean;
  maxConfinementVersion?: () => number | undefined;
  /** Language servers know the desktop by it. */
  actuatorId: string;
  onState?: (state: ComputerActuatorState) => void;
  log?: Log;
}

export type DesktopHostHandle = DesktopHost;

/** Lets agents use this Mac's desktop. No program is started before it is needed. */
export function startDesktopHost(options: DesktopHostOptions): DesktopHostHandle {
  return new DesktopHost(options);
}

class DesktopHost {
  readonly helper: DesktopHelper;
  readonly driver: MacComputerSurfaceDriver;
  readonly registration: ComputerActuatorRegistration;
  readonly #options: DesktopHostOptions;
  readonly #log: Log;
  readonly #colors = new AgentColors();
  readonly #killSwitchTimer: NodeJS.Timeout;
  #isConnected = false;
  #stopped: Promise<void> | undefined;

  constructor(options: DesktopHostOptions) {
    const { client, helperPath, helperArgs, helperEnv, scriptPath, actuatorId, idleProbe } =
      options;
    const { log = console.log, killSwitch = killSwitchEngaged } = options;
    const { maxConfinementVersion = confinementCap } = options;
    this.#options = options;
    this.#log = log;
    const program = { binaryPath: helperPath, args: helperArgs, env: helperEnv };
    this.helper = new DesktopHelper({ ...program, log });
    const surface = { helper: this.helper, surfaceId: actuatorId, idleProbe };
    this.driver = new MacComputerSurfaceDriver(surface);
    let isSandboxProven = false;
    // The first state comes before this call has returned.
    this.registration = registerComputerActuator({
      client,
      driver: this.driver,
      script: scriptPath ? scriptRunnerFor(scriptPath, log, () => isSandboxProven) : undefined,
      onState: (state) => this.#onState(state),
      maxConfinementVersion: () => maxConfinementVersion(),
      log,
    });
    if (scriptPath) {
      void scriptSandboxVerified(scriptPath, log).then((isProven) => {
        isSandboxProven = isProven;
        if (isProven) void this.registration.refreshHello();
      });
    }
    logFocusEvents(this.helper, log);
    const followKillSwitch = () => void this.registration.setEnabled(!killSwitch());
    followKillSwitch();
    this.#killSwitchTimer = setInterval(followKillSwitch, KILL_SWITCH_POLL_MS).unref();
  }

  /** For good, while the other agents go on. */
  stopAgent(actorId: string): void {
    this.registration.stopAgent(actorId);
    this.driver.forgetPreviewTargets(actorId);
  }

  /** The user's Stop. */
  async stopAll(detail: string): Promise<void> {
    await this.registration.stop(detail);
  }

  async resume(): Promise<void> {
    await this.registration.resume();
  }

  /** The helper goes last: until then it may still have to answer what was begun. */
  stop(): Promise<void> {
    this.#stopped ??= this.#stop();
    return this.#stopped;
  }

  async #stop(): Promise<void> {
    clearInterval(this.#killSwitchTimer);
    await this.registration.dispose();
    this.helper.stop();
  }

  #onState(reported: ComputerActuatorState): void {
    this.#colors.sync(reported.agents.map(({ actor }) => actor.id));
    const agents = reported.agents.map((agent) => this.#colors.recolor(agent));
    const state = { ...reported, agents };
    const { clientName = 'desktop-host', actuatorId } = this.#options;
    if (state.connected && !this.#isConnected) {
      const ids = `actuator_type=computer actuator_id=${actuatorId} client=${clientName}`;
      this.#log(`[ComputerUse] subscribed ${ids}`);
    }
    this.#isConnected = state.connected;
    try {
      this.#options.onState?.(state);
    } catch (error) {
      this.#log(`[DesktopHost] embedder hook failed: ${error}`);
    }
  }
}

/** Each script gets a runner of its own. What it says or does is never logged. */
export function scriptRunnerFor(
  binaryPath: string,
  log: Log,
  available?: () => boolean,
): ScriptModeRunner {
  const logFields = (event: string, fields: object) => {
    const words = Object.entries(fields).map(([name, value]) => `${name}=${value}`);
    log(`[ComputerUse] ${[event, ...words].join(' ')}`);
  };
  return {
    available,
    run: (source, options) => new ScriptRunner({ binaryPath, log: logFields }).run(source, options),
  };
}
