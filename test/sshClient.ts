import { readdirSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  SshConnection,
  type SshConnectionOptions,
} from '../src/remote/connection/sshConnection.ts';
import { remoteServerProgram } from '../standins/remoteServer/program.ts';
import { RemoteHome } from './remoteHome.ts';
import type { SshHost } from './sshHost.ts';
import { tunnelTransport } from './tunnelTransport.ts';

interface SshClientOptions extends Partial<SshConnectionOptions> {
  /** Sections of ssh's configuration. By default, those of the host. */
  config?: string[];
}

/** A connection to an `SshHost`, with its own home directory on the user's side. */
export class SshClient {
  readonly home = new RemoteHome();
  readonly connection: SshConnection;
  readonly lines: string[] = [];
  readonly statuses: string[] = [];
  /** Addresses that were opened in the system's browser. */
  readonly opened: string[] = [];

  constructor(
    host: SshHost,
    { config = [host.clientConfig()], ...options }: SshClientOptions = {},
  ) {
    // Otherwise private folders would be made there, and not in this home.
    delete process.env.XDG_RUNTIME_DIR;
    this.home.write('config', config.join('\n'), 0o600);
    this.connection = new SshConnection({
      destination: host.alias,
      configFile: this.home.path('config'),
      server: {
        artifacts: { version: '2.0', x64: {}, arm64: {}, remotePath: remoteServerProgram() },
      },
      userDataDir: this.home.dir,
      appDataDirName: 'quorvane',
      createTransport: async (port) => tunnelTransport(port),
      env: { ...process.env, ...this.home.env },
      fetch,
      openExternal: async (url) => this.opened.push(url),
      confirmOrganizationSignIn: async () => true,
      log: (line) => this.lines.push(line),
      ...options,
    });
    this.connection.on('status', (text) => this.statuses.push(text));
  }

  /** Processes and private folders that still exist 20 s after the connection's end. */
  async leftovers(): Promise<unknown[]> {
    const find = () => [
      ...readdirSync(this.home.dir).filter((name) => name.startsWith('vmr-ssh-')),
      ...this.home.processes(),
    ];
    for (let tries = 0; tries < 200 && find().length > 0; tries++) await sleep(100);
    return find();
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.connection.dispose();
    this.home[Symbol.dispose]();
  }
}
