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
/** An SSH server that is started by root needs this empty folder. */
const EMPTY_FOLDER = '/run/sshd';
const { uid, username, shell } = userInfo();
/** Makes the SSH server use bash, whichever shell the user has, since the tests' start-up files are for bash. */
const IN_BASH = shell?.endsWith('/bash')
  ? []
  : ['ForceCommand exec bash -c "$SSH_ORIGINAL_COMMAND"'];

/** Options of tests whose host has its own network. */
export const AS_ROOT = { skip: ON_LINUX.skip || (uid !== 0 && 'only root can make a network') };

interface SshHostOptions {
  /** How the host's language server behaves. */
  script?: ServerScript;
  /** The host's name in ssh's configuration. */
  alias?: string;
  /** Settings of the SSH server that win over the usual ones. */
  serverConfig?: string[];
  /** The passphrase of the user's key. */
  passphrase?: string;
  /** Gives the host its own loopback, whose ports can only be reached on the host or through ssh. */
  ownNetwork?: boolean;
}

/** An SSH host on this machine: a real SSH server, with its own keys and home directory. */
export class SshHost {
  readonly home: RemoteHome;
  readonly dir = mkdtempSync(join(tmpdir(), 'ssh-host-'));
  readonly alias: string;
  readonly #serverConfig: string[];
  readonly #listener = createServer({ pauseOnConnect: true }, (socket) => void this.#serve(socket));
  readonly #processes = new Set<ChildProcess>();
  #connections = 0;
  #held: Promise<void> | undefined;
  /** The process that keeps the host's network namespace alive. */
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

  /** Path of a file with a key or settings of the SSH server or its user. */
  path(name: string): string {
    return join(this.dir, name);
  }

  get hostKey(): string {
    return readFileSync(this.path('host_key.pub'), 'utf8');
  }

  /** Address of the page of the host's latest language server, once that has reported its port. */
  get pageUrl(): string {
    const latest = this.home
      .events()
      .findLast(({ event }) => event === 'start' || event === 'port');
    return `https://127.0.0.1:${latest?.event === 'port' ? latest.port : ''}/`;
  }

  /** The host's section in ssh's configuration, with further settings. */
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

  /** The number of open SSH connections. */
  get connections(): number {
    return this.#processes.size;
  }

  /** Breaks all connections, like a network failure. */
  disconnect(): void {
    // The SSH server may handle a connection in a child process.
    for (const child of this.#processes) signalGroup(child, 'SIGKILL');
  }

  /** Lets new connections wait for an answer until the returned function is called. */
  holdConnections(): () => void {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#held = promise;
    return resolve;
  }

  /** The versions of all language servers that were started, in order. */
  get versions(): (string | undefined)[] {
    const starts = this.home.events().filter((each) => each.event === 'start');
    return starts.map(({ args }) => args[args.indexOf('--override_ide_version') + 1]);
  }

  get serverRuns(): boolean {
    return this.home.processes().some(({ pid }) => pid === this.#serverPid);
  }

  /** Kills the host's language server. */
  killServer(): void {
    process.kill(this.#serverPid, 'SIGKILL');
  }

  get #serverPid(): number {
    // Not 0, since `process.kill` would then signal the test itself.
    return this.home.events().findLast((each) => each.event === 'start')?.pid ?? Number.NaN;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#listener.close();
    this.disconnect();
    this.home[Symbol.dispose]();
    this.#network?.kill('SIGKILL');
    rmSync(this.dir, { recursive: true, force: true, maxRetries: 5 });
  }

  /** Starts an SSH server for each connection, which then has the present environment of the home. */
  async #serve(socket: Socket): Promise<void> {
    await this.#held;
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
    // The host's servers get ports that this machine doesn't assign, so that tests can use the same ones here.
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
