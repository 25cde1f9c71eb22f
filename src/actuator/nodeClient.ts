import { ActuatorClient, consoleLogger } from './client.ts';
import { nodeTransportFactory } from './nodeTransport.ts';

/** How to reach the running language server. */
export interface LsConnection {
  port: number;
  /** The admin CSRF token. */
  csrf: string;
}

export interface NodeActuatorClientOptions {
  clientName: string;
  clientVersion: string;
  connection: () => LsConnection | undefined;
}

/** The caller stops `client` first and closes `transports` after that. */
export function createNodeActuatorClient(options: NodeActuatorClientOptions) {
  const { clientName, clientVersion, connection } = options;
  const transports = nodeTransportFactory({
    getPort() {
      const current = connection();
      if (!current) throw new Error('language server is not running');
      return current.port;
    },
    getCsrfToken: () => connection()?.csrf ?? '',
    log: (line) => console.warn(line),
  });
  const client = new ActuatorClient({
    clientName,
    clientVersion,
    transportFactory: transports,
    logger: { ...consoleLogger(`ActuatorClient:${clientName}`), debug() {} },
  });
  return { client, transports };
}
