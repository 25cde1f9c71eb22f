import type { JsonValue } from '@bufbuild/protobuf';
import type { Received } from './actuatorService.ts';

/** Environment variable that holds a `ServerScript` as JSON. */
export const SCRIPT_ENV = 'HUB_STANDIN_LS';

export const keyPathOf = (certificatePath: string) => `${certificatePath}.key`;

/** How the server misbehaves, and where it writes down what happened to it. */
export interface ServerScript {
  /** File that gets one JSON line for each event, in order. */
  journal?: string;
  /** The certificate to show (its key beside it) instead of the one that the application trusts. */
  certificate?: string;
  /** Ends with this code before the port is reported. */
  exitAtStart?: number;
  /** Printed before anything else. */
  firstWords?: string;
  /** Never reports its port. */
  noPortLine?: boolean;
  /** Drops every connection in the first milliseconds after the port line. */
  deafForMs?: number;
  /** Answers that many mints with 503. */
  unavailable?: number;
  /** After those, refuses that many for good. */
  refusedMints?: number;
  ignoreSigterm?: boolean;
  /** Experiment flags that are on. */
  flags?: string[];
  /** Makes a CSRF token of its own although one stands in the environment, or anywhere. */
  ignoresToken?: 'in environment' | 'everywhere';
  /** How many conversations are loaded. */
  conversations?: number;
  /** The sidecars that it runs. */
  sidecars?: { sidecarId: string; webPort: number }[];
}

/** What a test can ask of the running server: the body of a POST to `COMMAND_PATH`. */
export type ServerCommand =
  | { do: 'exit'; code: number }
  | { do: 'crash' }
  | { do: 'print'; line: string; megabytes?: number }
  | { do: 'setFlags'; flags: string[] }
  /** Signs its user in: wants a page opened and waits for the callback on that port. */
  | { do: 'signIn'; port: number; state: string }
  | { do: 'callBridge'; procedure: 'GetUpdateStatus' | 'ApplyUpdate' }
  /** Sends an `ActuatorRequest` in its JSON form. */
  | { do: 'actuate'; actuatorType: string; request: JsonValue };

export const COMMAND_PATH = '/standin/command';

// biome-ignore lint/suspicious/noExplicitAny: each call has a message of its own.
type CallMessage = any;

export type ServerEvent =
  | { event: 'start'; pid: number; args: string[]; env: Record<string, string> }
  | { event: 'port'; port: number }
  | { event: 'stdin'; text: string }
  | { event: 'stdinEnd' }
  | { event: 'signal'; signal: string }
  /** The path and query with which a sign-in came back. */
  | { event: 'signedIn'; callback: string }
  /** What the application's host bridge answered. */
  | { event: 'bridge'; status: number; answer: unknown }
  /** An actuator's call, with its message in JSON form. */
  | { event: 'actuator'; call: Received['call']; message: CallMessage }
  | {
      event: 'request';
      method: string;
      url: string;
      headers: Record<string, string | string[] | undefined>;
      status: number;
    };
