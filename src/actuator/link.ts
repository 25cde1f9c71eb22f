import { type Client, createClient } from '@connectrpc/connect';
import type { ActuatorClientOptions, ActuatorHandler } from './contract.ts';
import { type ActuatorLimits, ActuatorService } from './proto/gen/actuator_pb.js';

/** What the registrations see of their client. */
export interface ClientHost extends Required<ActuatorClientOptions> {
  running: boolean;
  /** Ends the retries of the present run. */
  stopSignal: AbortSignal;
  /** Dropped whenever the way to the language server may have changed. */
  service: Client<typeof ActuatorService> | undefined;
}

/** What the parts of one registration share. */
export interface Link {
  readonly host: ClientHost;
  readonly handler: ActuatorHandler;
  /** Begins every line in the log. */
  readonly label: string;
  /** Meant to run: between start and shutdown. */
  active: boolean;
  unsubscribed: boolean;
  /** Names the acknowledged stream; empty while there is none. */
  sessionToken: string;
  /** Of the latest ack that carried any: they hold across streams. */
  limits: ActuatorLimits | undefined;
  /** The language server's clock minus ours. */
  clockSkewMs: number;
}

/** Throws while there is no way to the language server. */
export function service(host: ClientHost): Client<typeof ActuatorService> {
  host.service ??= createClient(ActuatorService, host.transportFactory());
  return host.service;
}

/** Calls into the handler, whose failures end here. */
export function guard({ host, label }: Link, name: string, call: () => unknown): void {
  Promise.try(call).catch((error) => host.logger.error(`${label} ${name} threw`, error));
}
