import { unexpected } from '../../util/unexpected.ts';
import type { SshConnection, SshSession } from '../connection/sshConnection.ts';
import { hostIdFor, parseSshDestination } from '../destination.ts';
import type { ServerProcess } from '../displace.ts';
import { cancelled, type RemoteError } from '../errors/remoteError.ts';
import type { ReplaceOffer } from '../questions/sheets.ts';
import type { ConnectAttempt } from './connects/connects.ts';
import { ReconnectBudget } from './connects/reconnectBudget.ts';

/** A connection with its session, from the moment at which both can be used. */
export interface UpLink {
  state: 'up';
  connection: SshConnection;
  session: SshSession;
  /** That of the host's page. */
  origin: string;
  /** In milliseconds since the epoch. */
  since: number;
}

/**
 * How a host can be reached now. Each change puts a new object in place, so whoever has waited for
 * something sees at a glance whether all is as it was.
 */
export type HostLink =
  { state: 'down' } | { state: 'connecting'; connection: SshConnection } | UpLink;

/** What the last connect has found out about an older server, to be told once the window shows. */
type OlderServer =
  /** It is busy, or may be. */
  | ({ kind: 'busy' } & ReplaceOffer)
  | { kind: 'not replaced'; server: ServerProcess; error: RemoteError };

/** One SSH host, and how things stand with it. Its windows outlive it, and find the next one by its id. */
export class HostEntry {
  readonly hostId: string;
  readonly destination: string;
  readonly configFile: string | undefined;
  /** The host as the user named it first. */
  readonly label: string;
  /** Aborted once the host is forgotten: nobody works for it any more. */
  readonly ended = new AbortController();
  link: HostLink = { state: 'down' };
  /** The connect that is under way. */
  attempt: ConnectAttempt | undefined;
  /** How many connects are under way that open the host's window, and need none until then. */
  openings = 0;
  /** How many of ssh's prompts the user has answered so far. */
  answers = 0;
  readonly statusListeners = new Set<(text: string) => void>();
  readonly budget = new ReconnectBudget();
  reconnectTimer: NodeJS.Timeout | undefined;
  /** The server that the windows have shown last. */
  lastServerPid: number | undefined;
  /** Fingerprint of that server's certificate. */
  lastCertificate: string | undefined;
  olderServer: OlderServer | undefined;
  /** How far a stop of the host's server has come. */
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

/** The hosts in use, and the ends of connections that somebody may have to wait for. */
export class Hosts {
  readonly #live = new Map<string, HostEntry>();
  readonly #teardowns = new Set<Promise<void>>();
  #isClosed = false;

  /** The host that a text stands for. Throws if it stands for none. */
  entryFor(text: string, configFile?: string): HostEntry {
    // Somebody has waited for something while the application began to quit.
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

  /** The connection of a host and its session, if both are there. */
  linkOf(hostId: string): UpLink | undefined {
    const link = this.#live.get(hostId)?.link;
    return link?.state === 'up' ? link : undefined;
  }

  /** Ends a host's connection, if it has one. The server goes on. */
  disconnect(host: HostEntry): void {
    const { link } = host;
    if (!('connection' in link)) return;
    host.link = { state: 'down' };
    const teardown = link.connection.dispose().catch(unexpected);
    this.#teardowns.add(teardown);
    void teardown.then(() => this.#teardowns.delete(teardown));
  }

  /** Forgets a host. Whoever still works for it finds it disposed, and stops. */
  dispose(host: HostEntry): void {
    clearTimeout(host.reconnectTimer);
    this.disconnect(host);
    host.ended.abort();
    if (this.#live.get(host.hostId) === host) this.#live.delete(host.hostId);
  }

  /** Forgets all hosts for good. Resolves once every connection has ended. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const host of this.all()) this.dispose(host);
    await Promise.all(this.#teardowns);
  }
}
