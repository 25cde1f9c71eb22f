import type { ArtifactsLookup } from '../../bootstrap/serverArtifacts.ts';
import type { SshSession } from '../../connection/sshConnection.ts';
import { type ServerProcess, serverKey, serverOf } from '../../displace.ts';
import { sanitizeRemoteText } from '../../errors/sanitizeRemoteText.ts';
import { isNewerRelease } from '../../serverVersion.ts';
import type { HostEntry } from '../hostEntry.ts';

/**
 * Why an older server is kept:
 * - `later`: the user has chosen "Later". The server is replaced once nothing runs on it.
 * - `failed`: replacing it has failed.
 */
type Reason = 'later' | 'failed';

/** Remembers servers of older releases that the application keeps until it quits, one for each host. */
export class KeptServers {
  readonly #byHost = new Map<string, { key: string; reason: Reason }>();

  keepServer({ hostId }: HostEntry, server: ServerProcess, reason: Reason): void {
    this.#byHost.set(hostId, { key: serverKey(server), reason });
  }

  reasonFor({ hostId }: HostEntry, server: ServerProcess): Reason | undefined {
    const kept = this.#byHost.get(hostId);
    return kept?.key === serverKey(server) ? kept.reason : undefined;
  }

  /** The running server, if it should be replaced by one of this application's release. */
  olderServer(
    host: HostEntry,
    { discovery, expectedVersion }: SshSession,
    { resolutionError }: ArtifactsLookup,
  ): ServerProcess | undefined {
    const server = serverOf(discovery);
    if (!isNewerRelease(expectedVersion, server.version)) return undefined;
    if (this.reasonFor(host, server) === 'failed') return undefined;
    if (!resolutionError) return server;
    const why = sanitizeRemoteText(resolutionError);
    console.log(`[SSH] Not replacing the older server on ${host.label}: ${why}`);
    return undefined;
  }
}
