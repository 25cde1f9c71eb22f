import type { DiscoveryRecord } from './bootstrap/protocol.ts';

/** One process of the language server on a host. */
export interface ServerProcess {
  version: string;
  pid: number;
}

/** A running server that a connect stops first. */
export type Displace =
  /** An older server of this host. */
  | { kind: 'replace'; server: ServerProcess }
  /** The server that another host with the same home directory runs, as the user confirmed. */
  | { kind: 'takeOver'; server: { host: string; pid: number } };

export const serverOf = ({ lsVersion, pid }: DiscoveryRecord): ServerProcess => ({
  version: lsVersion,
  pid,
});

export const serverKey = ({ version, pid }: ServerProcess) => `${version}/${pid}`;

/** Connects and questions that are about stopping the same server share it. */
export const displaceKey = (displace: Displace) =>
  displace.kind === 'replace'
    ? `replace ${serverKey(displace.server)}`
    : `takeOver ${displace.server.host} ${displace.server.pid}`;
