import type { ActuatorClient } from '../actuator/client.ts';
import { ActuatorStatus } from '../actuator/proto/gen/actuator_pb.js';
import type { ComputerActuatorState } from './actuator.ts';
import { ComputerActuatorHandler, type ComputerActuatorHandlerOptions } from './handler.ts';
import type { ComputerHealth } from './health.ts';

const DEFAULT_REFRESH_INTERVAL_MS = 5000;

export interface RegisterComputerActuatorOptions
  extends Omit<ComputerActuatorHandlerOptions, 'sleep' | 'now'> {
  /** Must not be started yet. */
  client: ActuatorClient;
  /** How often the surface is looked at for changes; 0: never. */
  refreshIntervalMs?: number;
}

/** What the host can do with its computer actuator. */
export interface ComputerActuatorRegistration {
  readonly actuatorId: string;
  /** The user's Stop of all agents. Resolves when it is done, or waits for a stream. */
  stop(detail?: string): Promise<void>;
  /** Completes a Stop that isn't done yet. Once it is, no agent is held back any more. */
  resume(): Promise<void>;
  /** Stops an agent for good. */
  stopAgent(actorId: string): void;
  /** The user takes over the agent's app, until it is handed back. */
  pauseAgent(actorId: string): void;
  /** Hands the agent its app back. */
  resumeAgent(actorId: string): Promise<void>;
  reportHealth(health: ComputerHealth): Promise<void>;
  /** Reports a change of the surface now, instead of at the next regular check. Never fails. */
  refreshHello(): Promise<void>;
  setEnabled(on: boolean): Promise<void>;
  state(): ComputerActuatorState;
  /** To be called before the surface stops, which gets no call after this. */
  dispose(): Promise<void>;
}

/** Lets the language server's agents use a desktop. */
export function registerComputerActuator(
  options: RegisterComputerActuatorOptions,
): ComputerActuatorRegistration {
  const { client, refreshIntervalMs = DEFAULT_REFRESH_INTERVAL_MS } = options;
  const handler = new ComputerActuatorHandler(options);
  const { control, stopCycle, advertisement } = handler;
  handler.register(client);
  const refreshHello = () => advertisement.refreshHello();
  const timer =
    refreshIntervalMs > 0 ? setInterval(refreshHello, refreshIntervalMs).unref() : undefined;
  return {
    actuatorId: handler.actuatorId,
    stop: (detail = 'user Stop') => stopCycle.userStop(ActuatorStatus.USER_STOP, detail),
    resume: () => stopCycle.proceed(),
    stopAgent: (actorId) => control.stopAgent(actorId),
    pauseAgent: (actorId) => control.pauseAgent(actorId),
    resumeAgent: (actorId) => control.resumeAgent(actorId),
    reportHealth: (health) => advertisement.reportHealth(health),
    refreshHello,
    setEnabled: (on) => handler.setEnabled(on),
    state: () => handler.state(),
    dispose() {
      clearInterval(timer);
      return handler.dispose();
    },
  };
}
