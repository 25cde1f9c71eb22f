import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { signalGroup } from '../src/util/childProcesses.ts';
import type { ServerScript } from '../standins/languageServer/script.ts';
import { ON_LINUX, RemoteHome } from './remoteHome.ts';

const SSHD = '/usr/sbin/sshd';
/** An SSH server that root starts insists on this empty folder. */
const EMPTY_FOLDER = '/run/sshd';
const { uid, username, shell } = userInfo();
/** Start-up files are written for one shell, whichever the user has. */
const IN_BASH = shell?.endsWith('/bash')
  ? []
  : ['ForceCommand exec bash -c "$SSH_ORIGINAL_COMMAND"'];

/** For tests of hosts with a network of their own. */
export const AS_ROOT = { skip: ON_LINUX.skip || (uid !== 0 && 'only root can make a network') };

interface SshHostOptions {
  /** How the host's language server behaves. */
  script?: ServerScript;
  /** How ssh calls the host. */
  alias?: string;
  /** Settings of the SSH server that win over the usual ones. */
  serverConfig?: string[];
  /** Protects the user's key. */
  passphrase?: string;
  /** A loopback of its own: its ports can be reached only from the host, or through ssh. */
  ownNetwork?: boolean;
}

/** An SSH host in a box: a real SSH server, with keys and a home directory of its own. */
export class SshHost {
  readonly home: RemoteHome;
  readonly dir = mkdtempSync(join(tmpdir(), 'ssh-host-'));
  readonly alias: string;
  readonly #serverConfig: string[];
  readonly #listener = createServer({ pauseOnConnect: true }, (socket) => this.#serve(socket));
  readonly #processes = new Set<ChildProcess>();
  #connections = 0;
  /** Holds the host's network. */
  #network?: ChildProcess;

  private constructor(options: SshHostOptions) {
    const { alias = 'box', script, serverConfig = [], passphrase = '' } = options;
    this.home = new RemoteHome(script);
    this.alias = alias;
    this.#serverConfig = serverConfig;
    makeKey(this.path('host_key'), '');
    makeKey(this.path('key'), passphrase);
    writeFileSync(this.path('known_hosts'), `${alias} ${this.hostKey}`);
  }

  static async start(options: SshHostOptions = {}): Promise<SshHost> {
    const host = new SshHost(options);
    if (uid === 0) mkdirSync(EMPTY_FOLDER, { recursive: true, mode: 0o755 });
    if (options.ownNetwork) await host.#makeNetwork();
    await once(host.#listener.listen(0, '127.0.0.1'), 'listening');
    return host;
  }

  /** A file of the SSH server or its user. */
  path(name: string): string {
    return join(this.dir, name);
  }

  get hostKey(): string {
    return readFileSync(this.path('host_key.pub'), 'utf8');
  }

  /** The address of the page that its language server shows, once one has started. */
  get pageUrl(): string {
    const { port } = this.home.events().findLast((each) => each.event === 'port') ?? {};
    return `https://127.0.0.1:${port}/`;
  }

  /** The host's section in the configuration of ssh, followed by more lines of it. */
  clientConfig(...more: string[]): string {
    const { port } = this.#listener.address() as AddressInfo;
    const settings = [
      'HostName 127.0.0.1',
      `Port ${port}`,
      `User ${username}`,
      `HostKeyAlias ${this.alias}`,
      `IdentityFile ${this.path('key')}`,
      'IdentitiesOnly yes',
      'IdentityAgent none',
      `UserKnownHostsFile ${this.path('known_hosts')}`,
      'GlobalKnownHostsFile none',
      ...more,
    ];
    return [`Host ${this.alias}`, ...settings].join('\n  ');
  }

  /** How many there are. */
  get connections(): number {
    return this.#processes.size;
  }

  /** Cuts every connection, as a network does that fails. */
  disconnect(): void {
    // An ordinary user's server hands each connection to a child.
    for (const child of this.#processes) signalGroup(child, 'SIGKILL');
  }

  /** The versions of the language servers that were started, in this order. */
  get versions(): (string | undefined)[] {
    const starts = this.home.events().filter((each) => each.event === 'start');
    return starts.map(({ args }) => args[args.indexOf('--override_ide_version') + 1]);
  }

  get serverRuns(): boolean {
    return this.home.processes().some(({ pid }) => pid === this.#serverPid);
  }

  /** Ends the host's language server. */
  killServer(): void {
    process.kill(this.#serverPid, 'SIGKILL');
  }

  get #serverPid(): number {
    // Never 0, which would stand for the test's own processes.
    return this.home.events().findLast((each) => each.event === 'start')?.pid ?? Number.NaN;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#listener.close();
    this.disconnect();
    this.home[Symbol.dispose]();
    this.#network?.kill('SIGKILL');
    rmSync(this.dir, { recursive: true });
  }

  /** One server for each connection, so that it sees what the home's environment is by then. */
  #serve(socket: Socket): void {
    const settings = [
      ...this.#serverConfig,
      ...IN_BASH,
      `HostKey ${this.path('host_key')}`,
      `AuthorizedKeysFile ${this.path('key.pub')}`,
      'StrictModes no',
      'PasswordAuthentication no',
      `SetEnv ${Object.entries(this.home.env).map(quoteVariable).join(' ')}`,
    ];
    const config = this.path(`sshd_config-${++this.#connections}`);
    writeFileSync(config, settings.join('\n'));
    const inNetwork = this.#network ? ['nsenter', `--net=/proc/${this.#network.pid}/ns/net`] : [];
    const [command = SSHD, ...args] = [...inNetwork, SSHD, '-i', '-f', config];
    const child = spawn(command, args, { stdio: [socket, socket, 'ignore'], detached: true });
    this.#processes.add(child);
    child.on('exit', () => this.#processes.delete(child));
    socket.destroy();
  }

  async #makeNetwork(): Promise<void> {
    // Its servers get no port that one on this machine may have, so that tests can take them here too.
    const ports = 'echo "10000 19999" > /proc/sys/net/ipv4/ip_local_port_range';
    const script = `${ports} && busybox ip link set lo up && echo up && exec sleep 1000`;
    this.#network = spawn('unshare', ['--net', 'sh', '-c', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    await once(this.#network.stdout!, 'data');
  }
}

function makeKey(path: string, passphrase: string): void {
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', passphrase, '-f', path]);
}

const quoteVariable = ([name, value]: [string, string]) =>
  `'${`${name}=${value}`.replace(/['\\]/g, '\\$&')}'`;
