import { unexpected } from '../../util/unexpected.ts';
import type { SshConnection, SshSession } from '../connection/sshConnection.ts';
import { hostIdFor, parseSshDestination } from '../destination.ts';
import type { ServerProcess } from '../displace.ts';
import { cancelled, type RemoteError } from '../errors/remoteError.ts';
import type { ReplaceOffer } from '../questions/sheets.ts';
import type { ConnectAttempt } from './connecting/hostConnector.ts';
import { ReconnectBudget } from './connecting/reconnectBudget.ts';

/** The link of a connected host. */
export interface UpLink {
  state: 'up';
  connection: SshConnection;
  session: SshSession;
  /** Origin of the host's page. */
  origin: string;
  /** When the host was connected, in milliseconds since the epoch. */
  since: number;
}

/**
 * How a host can be reached now. Each change creates a new object: after an `await`, code compares the objects to see
 * whether the connection is still the same.
 */
export type HostLink =
  { state: 'down' } | { state: 'connecting'; connection: SshConnection } | UpLink;

/** An older server that the last connect has found. The user is told of it once the host's window shows. */
type OlderServer =
  /** Conversations or terminals may still run on the server. */
  | ({ kind: 'busy' } & ReplaceOffer)
  | { kind: 'not replaced'; server: ServerProcess; error: RemoteError };

/** State of one SSH host. Its windows can outlive it, and find the host's next entry by `hostId`. */
export class HostEntry {
  readonly hostId: string;
  readonly destination: string;
  readonly configFile: string | undefined;
  /** The host's name as the user first typed it. */
  readonly label: string;
  /** Aborted once the host is disposed. */
  readonly ended = new AbortController();
  link: HostLink = { state: 'down' };
  /** The running connect. */
  attempt: ConnectAttempt | undefined;
  /** Number of running connects that will open the host's window. Until then the host is kept without one. */
  openings = 0;
  /** Number of ssh's prompts that the user has answered so far. */
  answeredPrompts = 0;
  readonly statusListeners = new Set<(text: string) => void>();
  readonly budget = new ReconnectBudget();
  reconnectTimer: NodeJS.Timeout | undefined;
  /** Process id of the server that the windows have shown last, on the host. */
  lastServerPid: number | undefined;
  olderServer: OlderServer | undefined;
  /** Set while the host's server is being stopped. */
  stopPhase: 'asking' | 'stopping' | undefined;
  blockedRequests = 0;

  constructor(text: string, configFile?: string) {
    const { destination } = parseSshDestination(text);
    this.hostId = hostIdFor(destination, configFile);
    this.destination = destination;
    this.configFile = configFile;
    this.label = text.trim();
  }

  get disposed(): boolean {
    return this.ended.signal.aborted;
  }
}

/** All hosts in use, and the connections that are still closing. */
export class Hosts {
  readonly #live = new Map<string, HostEntry>();
  readonly #teardowns = new Set<Promise<void>>();
  #isClosed = false;

  /** The entry of the host that the user has typed. Creates one if needed, and throws for an invalid name. */
  entryFor(text: string, configFile?: string): HostEntry {
    // The application has begun to quit while the caller waited.
    if (this.#isClosed) throw cancelled();
    const entry = new HostEntry(text, configFile);
    const known = this.#live.get(entry.hostId);
    if (known) return known;
    this.#live.set(entry.hostId, entry);
    return entry;
  }

  get(hostId: string): HostEntry | undefined {
    return this.#live.get(hostId);
  }

  all(): HostEntry[] {
    return [...this.#live.values()];
  }

  /** The host's link, if it is connected. */
  linkOf(hostId: string): UpLink | undefined {
    const link = this.#live.get(hostId)?.link;
    return link?.state === 'up' ? link : undefined;
  }

  /** Closes the host's connection, if there is one. The host's server keeps running. */
  disconnect(host: HostEntry): void {
    const { link } = host;
    if (!('connection' in link)) return;
    host.link = { state: 'down' };
    const teardown = link.connection.dispose().catch(unexpected);
    this.#teardowns.add(teardown);
    void teardown.then(() => this.#teardowns.delete(teardown));
  }

  /** Closes the host's connection and removes its entry. */
  dispose(host: HostEntry): void {
    clearTimeout(host.reconnectTimer);
    this.disconnect(host);
    host.ended.abort();
    if (this.#live.get(host.hostId) === host) this.#live.delete(host.hostId);
  }

  /** Disposes of all hosts and accepts no new ones. Resolves once every connection has closed. */
  async disposeAll(): Promise<void> {
    this.#isClosed = true;
    for (const host of this.all()) this.dispose(host);
    await Promise.all(this.#teardowns);
  }
}
