import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Session } from 'electron';

/** Starts a proxy that connects every host name to one server, so that the server can play any site. */
export async function playAllHosts(server: Server) {
  const proxy = createServer().on('connect', (_request, client) => {
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    server.emit('connection', client);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const { port } = proxy.address() as AddressInfo;
  return {
    lead: (session: Session) =>
      session.setProxy({ proxyRules: `127.0.0.1:${port}`, proxyBypassRules: '<-loopback>' }),
    close() {
      proxy.close().closeAllConnections();
      server.closeAllConnections();
    },
  };
}
