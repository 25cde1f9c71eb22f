import { type Client, createClient } from '@connectrpc/connect';
import type { ActuatorClientOptions, ActuatorHandler } from './contract.ts';
import { type ActuatorLimits, ActuatorService } from './proto/gen/actuator_pb.js';

/** The client's state that its registrations share. */
export interface ClientHost extends Required<ActuatorClientOptions> {
  running: boolean;
  /** Aborted when the client stops: ends the retries. */
  stopSignal: AbortSignal;
  /** Client of the actuator service. Made anew after a lost stream, as the server's port may have changed. */
  service: Client<typeof ActuatorService> | undefined;
}

/** The state that the parts of one registration share. */
export interface Link {
  readonly host: ClientHost;
  readonly handler: ActuatorHandler;
  /** Prefix of the registration's lines in the log. */
  readonly label: string;
  /** True between start and shutdown. */
  active: boolean;
  unsubscribed: boolean;
  /** Names the acknowledged stream; empty while there is none. */
  sessionToken: string;
  /** The server's limits from the latest ack that had any. They hold across streams. */
  limits: ActuatorLimits | undefined;
  /** The language server's clock minus ours. */
  clockSkewMs: number;
}

/** Throws while no language server runs. */
export function service(host: ClientHost): Client<typeof ActuatorService> {
  host.service ??= createClient(ActuatorService, host.transportFactory());
  return host.service;
}

/** Calls the handler, and logs what it throws. */
export function callHandler({ host, label }: Link, name: string, call: () => unknown): void {
  Promise.try(call).catch((error) => host.logger.error(`${label} ${name} threw`, error));
}
