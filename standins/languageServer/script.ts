import type { JsonValue } from '@bufbuild/protobuf';
import type { Received } from './actuatorService.ts';

/** Environment variable that holds a `ServerScript` as JSON. */
export const SCRIPT_ENV = 'HUB_STANDIN_LS';

/** Path of the key that belongs to a certificate's file. */
export const keyPathOf = (certificatePath: string) => `${certificatePath}.key`;

/** How the stand-in server behaves, and where it records events. */
export interface ServerScript {
  /** File that gets a line of JSON for each `ServerEvent`. */
  journal?: string;
  /** Path of another certificate than the one that the application trusts. Its key lies beside it. */
  certificate?: string;
  /** Exit code with which the server ends before it reports its port. */
  exitAtStart?: number;
  /** Text that the server prints first. */
  firstWords?: string;
  /** The server never reports its port. */
  noPortLine?: boolean;
  /** Milliseconds after the port line in which the server drops all connections. */
  deafForMs?: number;
  /** Name of a file in the server's home directory. The server drops all connections until that exists. */
  deafUntil?: string;
  /** Number of requests for a one-time token that get the status 503. */
  unavailable?: number;
  /** Number of requests after those that get the status 404. */
  refusedMints?: number;
  ignoreSigterm?: boolean;
  /** Experiment flags that are on. */
  flags?: string[];
  /** The server ignores the CSRF token in its environment, or also that on its command line, and makes its own. */
  ignoresToken?: 'in environment' | 'everywhere';
  /** Number of loaded conversations. */
  conversations?: number;
  /** The plug-ins' servers ("sidecars") to run. */
  sidecars?: { sidecarId: string; webPort: number }[];
}

/** A test's command for the running server: the body of a POST to `COMMAND_PATH`. */
export type ServerCommand =
  | { do: 'exit'; code: number }
  | { do: 'crash' }
  | { do: 'print'; line: string; megabytes?: number }
  | { do: 'setFlags'; flags: string[] }
  /** Begins a sign-in: asks for a page to be opened, and waits for the callback on that port. */
  | { do: 'signIn'; port: number; state: string }
  | { do: 'callBridge'; procedure: 'GetUpdateStatus' | 'ApplyUpdate' }
  /** Sends an `ActuatorRequest`, given as JSON. */
  | { do: 'actuate'; actuatorType: string; request: JsonValue };

export const COMMAND_PATH = '/standin/command';

// biome-ignore lint/suspicious/noExplicitAny: each call has a message of its own.
type CallMessage = any;

/** An event that the server records in its journal. */
export type ServerEvent =
  | { event: 'start'; pid: number; args: string[]; env: Record<string, string> }
  | { event: 'port'; port: number }
  | { event: 'stdin'; text: string }
  | { event: 'stdinEnd' }
  | { event: 'signal'; signal: string }
  /** A sign-in has ended, with this path and query in its callback. */
  | { event: 'signedIn'; callback: string }
  /** The application's host bridge has answered. */
  | { event: 'bridge'; status: number; answer: unknown }
  /** An actuator has called, with this message as JSON. */
  | { event: 'actuator'; call: Received['call']; message: CallMessage }
  | {
      event: 'request';
      method: string;
      url: string;
      headers: Record<string, string | string[] | undefined>;
      status: number;
    };
