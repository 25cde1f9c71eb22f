/*
 * Tests how `HostConnector` shares, replaces and repeats connects, without running ssh:
 * `createConnection` hands out scripted connections that the test settles by hand. A typical test
 * starts a connect, waits with `next` until its connection exists, settles that one and compares
 * the outcomes. The order matters, since a connection is created only some time after the call.
 * The helpers share the host, the connector and the list of created connections, which are made
 * anew before each test.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { beforeEach, mock, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { BaseWindow } from 'electron';
import type { SshConnection, SshSession } from '../../connection/sshConnection.ts';
import type { Displace } from '../../displace.ts';
import {
  RemoteError,
  type RemoteErrorCode,
  type RemoteErrorOptions,
} from '../../errors/remoteError.ts';
import { type HostEntry, Hosts } from '../hostEntry.ts';
import { type ConnectOptions, type ConnectRights, HostConnector } from './hostConnector.ts';
import { KeptServers } from './keptServers.ts';

/**
 * Only its presence counts: the connector stores the window and hands it to the stubbed `watch`.
 */
const picker = {} as BaseWindow;
/**
 * The same server that `succeed('1.0', 1)` reports, so it also serves as the expected value when
 * the connector finds the older server by itself.
 */
const old: Displace = { kind: 'replace', server: { version: '1.0', pid: 1 } };
const refusal = (code: RemoteErrorCode, options?: RemoteErrorOptions) =>
  new RemoteError(code, `${code}!`, options);

/** A connection that succeeds, fails or ends when the test says so. */
class ScriptedConnection extends EventEmitter {
  readonly rights: ConnectRights;
  /**
   * Keeps its first outcome: once it is settled, further calls of `succeed`, `fail` or `dispose`
   * don't change it.
   */
  readonly #connected = Promise.withResolvers<SshSession>();
  /**
   * Zero counts mean that the server is idle. A missing count isn't `0`, so the connector treats
   * that server as busy.
   */
  activity: { trajectories?: number; terminals?: number } = { trajectories: 0, terminals: 0 };
  isDisposed = false;

  constructor(rights: ConnectRights) {
    super();
    this.rights = rights;
  }

  connect = () => this.#connected.promise;
  remoteActivity = async () => this.activity;
  async dispose(): Promise<void> {
    this.isDisposed = true;
    this.#connected.reject(refusal('CANCELLED'));
  }

  async succeed(lsVersion = '2.0', pid = 2): Promise<void> {
    const discovery = { lsVersion, pid } as SshSession['discovery'];
    const [url, socksPort, expectedVersion] = ['https://127.0.0.1:1/', 1080, '2.0'];
    this.#connected.resolve({ url, socksPort, discovery, expectedVersion });
    // Lets the connector's pending promise callbacks run before the test goes on.
    await turn();
  }
  async fail(error: RemoteError): Promise<void> {
    this.#connected.reject(error);
    await turn();
  }
}

let hosts: Hosts;
let host: HostEntry;
let connector: HostConnector;
let created: ScriptedConnection[];
let drops: RemoteErrorCode[];

for (const level of ['log', 'warn', 'error'] as const) mock.method(console, level, () => {});

beforeEach(() => {
  hosts = new Hosts();
  host = hosts.entryFor('devbox');
  created = [];
  drops = [];
  connector = new HostConnector({
    hosts,
    keptServers: new KeptServers(),
    inputs: {
      loginShellEnv: async () => ({}),
      // Has no `resolutionError`, which would keep `olderServer` from naming a server to replace.
      serverFor: async () => ({ artifacts: { version: '2.0', x64: {}, arm64: {} } }),
    },
    createConnection(_host, rights) {
      const connection = new ScriptedConnection(rights);
      created.push(connection);
      return connection as unknown as SshConnection;
    },
    prompts: { watch: () => {} },
    route: async () => {},
    onConnected: () => {},
    onDisconnected: (_host, { code }) => drops.push(code),
  });
});

/** Connects, and resolves to the server's version or to the error's code. */
async function outcomeOf(options?: ConnectOptions): Promise<string> {
  // Turns a failure into a value, so a connect that a test awaits only later can't cause an
  // unhandled rejection.
  try {
    return (await connector.connectEntry(host, options)).discovery.lsVersion;
  } catch (error) {
    return (error as RemoteError).code;
  }
}
/** The connection that was created as the nth, which must be the last one so far. */
const next = async (index: number) => {
  // The connector awaits its inputs first, so the connection doesn't exist yet when `connectEntry`
  // returns. The count below also catches a connect that should have joined another but made its
  // own connection.
  await turn();
  assert.equal(created.length, index + 1);
  return created[index] as ScriptedConnection;
};

test('a connect joins a running one, unless it has more rights', async () => {
  const kinds: ConnectOptions[] = [
    { attachOnly: true },
    { attachOnly: true, promptParent: picker },
    {},
    { promptParent: picker },
  ];
  // Each string is one caller and each word one running connect, both in the order of `kinds`. The
  // second caller wants a window, for instance, so it joins only the second and fourth connects,
  // which have one.
  const joins = ['join join join join', 'extend join extend join', 'extend extend join join'];
  const expected = [...joins, 'extend extend extend join'];
  const seen: string[] = [];
  for (const caller of kinds) {
    const row: string[] = [];
    for (const first of kinds) {
      const other = hosts.entryFor(`box${seen.length}${row.length}`);
      const ends = [connector.connectEntry(other, first)];
      // Set already, because `connectEntry` runs up to joining or starting an attempt before it
      // first waits.
      const { attempt } = other;
      ends.push(connector.connectEntry(other, caller));
      row.push(other.attempt === attempt ? 'join' : 'extend');
      // Makes both connects reject before any connection is created.
      hosts.dispose(other);
      const results = await Promise.allSettled(ends);
      assert.ok(results.every((result) => result.status === 'rejected'));
    }
    seen.push(row.join(' '));
  }
  assert.deepEqual(seen, expected);
});

test('when a connect fails for lack of rights, a caller with more rights connects for both', async () => {
  const cases: [
    first: ConnectOptions,
    second: ConnectOptions,
    code: RemoteErrorCode,
    helps: boolean,
  ][] = [
    [{ attachOnly: true }, {}, 'LS_STOPPED', true],
    [{ attachOnly: true }, {}, 'AUTH_FAILED', false],
    [{}, { promptParent: picker }, 'AUTH_FAILED', true],
    [{}, { promptParent: picker }, 'HOSTKEY_REJECTED', true],
    [{}, { promptParent: picker }, 'LS_STOPPED', false],
  ];
  // `helps` is true where the second caller's extra right covers the failure: starting a server
  // for `LS_STOPPED`, prompting for the other two codes. The first caller then joins the second's
  // attempt. Otherwise no second connection is made.
  for (const [first, second, code, helps] of cases) {
    created = [];
    const both = Promise.all([outcomeOf(first), outcomeOf(second)]);
    await (await next(0)).fail(refusal(code));
    if (helps) await (await next(1)).succeed();
    assert.deepEqual(await both, helps ? ['2.0', '2.0'] : [code, code], code);
    // An attempt left behind would be joined by the connects of the next case.
    assert.equal(host.attempt, undefined);
    // A link that is still up would answer the next case without a new connection.
    hosts.disconnect(host);
  }
});

test('a connect that stops a server replaces running ordinary connects', async () => {
  // The second one waits for the first, which has fewer rights.
  const ordinary = [outcomeOf({ attachOnly: true }), outcomeOf()];
  const first = await next(0);
  // Both name the same server, so the second joins the first and `next(1)` finds just one new
  // connection.
  const displacing = [outcomeOf({ displace: old }), outcomeOf({ displace: old })];
  const second = await next(1);
  assert.equal(first.isDisposed, true);
  await second.succeed();
  // The ordinary callers were cancelled with the first connection, then joined the displacing
  // attempt.
  assert.deepEqual(await Promise.all([...ordinary, ...displacing]), Array(4).fill('2.0'));
});

test('a replaced connect still succeeds when its ssh takes long to end', async () => {
  const ordinary = outcomeOf();
  const first = await next(0);
  // Disposal now leaves the first connect pending until `fail` below, when the second is already
  // up.
  first.dispose = async () => {};
  const displacing = outcomeOf({ displace: old });
  await (await next(1)).succeed();
  await displacing;
  await first.fail(refusal('CANCELLED'));
  // No attempt is left to join by then, so `#obtain` returns the session of the link that is up.
  assert.equal(await ordinary, '2.0');
});

test('an older server is replaced without a question only if nothing runs on it', async () => {
  const idle = outcomeOf();
  await (await next(0)).succeed('1.0', 1);
  const replacing = await next(1);
  assert.deepEqual([created[0]?.isDisposed, replacing.rights.displace], [true, old]);
  // The older server couldn't be stopped, so the next connect uses it.
  await replacing.fail(refusal('INSTALL_FAILED'));
  // The failed replacement marks the server as kept, and a third connect follows without
  // `displace`.
  const again = await next(2);
  assert.equal(again.rights.displace, undefined);
  await again.succeed('1.0', 1);
  assert.equal(await idle, '1.0');
  assert.equal(host.olderServer?.kind, 'not replaced');

  // That server is kept from now on. For another one, which may be busy, the user is asked.
  for (const [pid, expected] of [
    [1, 'not replaced'],
    [3, 'busy'],
  ] as const) {
    hosts.disconnect(host);
    const connected = outcomeOf();
    // The length is read before `next` waits, so it is the index of the connection still to come.
    const connection = await next(created.length);
    // Without `terminals` nobody knows whether any are open, so zero conversations alone don't
    // make the server idle.
    connection.activity = { trajectories: 0 };
    await connection.succeed('1.0', pid);
    assert.deepEqual([await connected, host.olderServer?.kind], ['1.0', expected]);
  }
});

test('a lost connection ends the session, or fails the connect that is still running', async () => {
  const early = outcomeOf();
  const first = await next(0);
  first.activity = {};
  // Holds the connect at its activity check, so that the drop arrives while the link is still
  // connecting.
  const slow = Promise.withResolvers<object>();
  first.remoteActivity = () => slow.promise;
  await first.succeed('1.0');
  first.emit('disconnected', refusal('CONNECTION_CLOSED'));
  slow.resolve({});
  // `drops` stays empty because the link was never up: the caller gets the error instead, from the
  // check that follows the activity result.
  assert.deepEqual([await early, drops], ['CONNECTION_CLOSED', []]);

  const connected = outcomeOf();
  const second = await next(1);
  await second.succeed();
  assert.equal(await connected, '2.0');
  second.emit('disconnected', refusal('CONNECTION_CLOSED'));
  // The first event has taken the link down, so this one reports nothing.
  second.emit('disconnected', refusal('LS_STOPPED'));
  assert.deepEqual(
    [drops, host.link.state, second.isDisposed],
    [['CONNECTION_CLOSED'], 'down', true],
  );
});
