import type { DiscoveryRecord } from './bootstrap/protocol.ts';

/** A running language server on a host. */
export interface ServerProcess {
  version: string;
  pid: number;
}

/** A running server that a connect must stop before it starts another one. */
export type Displace =
  /** An older version on this host. */
  | { kind: 'replace'; server: ServerProcess }
  /** The server on another host with the same home directory, if the user has agreed. */
  | { kind: 'takeOver'; server: { host: string; pid: number } };

export const serverOf = ({ lsVersion, pid }: DiscoveryRecord): ServerProcess => ({
  version: lsVersion,
  pid,
});

export const serverKey = ({ version, pid }: ServerProcess) => `${version}/${pid}`;

/** A key that is equal for all connects and questions about stopping the same server. */
export const displaceKey = (displace: Displace) =>
  displace.kind === 'replace'
    ? `replace ${serverKey(displace.server)}`
    : `takeOver ${displace.server.host} ${displace.server.pid}`;
