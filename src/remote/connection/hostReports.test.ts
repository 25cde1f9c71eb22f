import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { restoreEnvironment } from '../../../test/environment.ts';
import { ON_LINUX } from '../../../test/remoteHome.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { SshHost } from '../../../test/sshHost.ts';
import type { RemoteError } from '../errors/remoteError.ts';
import type { SshConnectionOptions } from './sshConnection.ts';
import type { Transport } from './transport.ts';

restoreEnvironment();

/** An ssh that runs a test's commands in place of the bootstrap script. They report its events with `say`. */
const SCRIPTED_SSH = `
[ "$1" = -G ] && exit
while read -r line; do
  case $line in
    vmr_marker=*) marker=$(printf %s "\${line#*=}" | tr -d "'") ;;
    'vmr_main; exit'*) break ;;
  esac
done
say() { printf '%s %s\\n' "$marker" "$*"; }
ready() {
  say READY '{"pid":7,"httpsPort":8,"httpPort":'\${1:-0}',"lspPort":0,"lsVersion":"1","csrfToken":"hidden"}'
}
`;

function clientOf(host: SshHost, says: string, options: Partial<SshConnectionOptions> = {}) {
  host.home.command('ssh', SCRIPTED_SSH + says);
  return new SshClient(host, { sshBin: host.home.path('bin/ssh'), ...options });
}

/** Answers all requests to the host's server by a function. `onClose` is called once ssh has exited. */
const served = (fetch: Transport['fetch'], onClose = () => {}): Partial<SshConnectionOptions> => ({
  createTransport: async () => ({ fetch, sidecars: { fetch }, close: async () => onClose() }),
});

const artifacts = { version: '2.0', x64: { url: 'https://downloads.example/x64' }, arm64: {} };
const server = { artifacts };
const notFound = async () => new Response('', { status: 404 });
/** A download that never ends, or breaks off. */
const download = (pull: (controller: ReadableStreamDefaultController) => void) => async () =>
  new Response(new ReadableStream({ pull }));
const endless = download((controller) => controller.enqueue(new Uint8Array(2 ** 16)));
const cut = download((controller) => controller.error(new Error('cut off')));

const failures: [
  says: string,
  expected: Partial<RemoteError>,
  options?: Partial<SshConnectionOptions>,
][] = [
  [
    'say ERROR code=INSTALL_FAILED no address',
    { code: 'INSTALL_FAILED', message: 'no address', reportedByRemote: true },
  ],
  [
    'say ERROR code=INSTALL_FAILED no address',
    { code: 'INSTALL_FAILED', message: 'Not released.', reportedByRemote: false },
    { server: { artifacts, resolutionError: 'Not released.' } },
  ],
  [
    'say OTHER_HOST live 7 far near; say ERROR code=SHARED_HOME_UNSUPPORTED taken',
    {
      code: 'SHARED_HOME_UNSUPPORTED',
      retryable: true,
      otherHost: { state: 'live', pid: 7, host: 'far', here: 'near' },
    },
    { attachOnly: true },
  ],
  ['say STATUS checking; exit 0', { code: 'LS_STOPPED', retryable: true }],
  [
    'say STATUS checking; echo gone >&2; sleep 60 & exit 3',
    {
      code: 'CONNECTION_CLOSED',
      message: 'The connection to box was lost: ssh exited (exit code 3): gone',
      retryable: true,
    },
  ],
  [
    'say STATUS checking; head -c 70000 /dev/zero | tr "\\0" x; sleep 60',
    { code: 'UNKNOWN', message: 'box sent a line longer than 65536 characters.' },
  ],
  [
    'say NEED_UPLOAD x64 no curl; sleep 60',
    { code: 'UNKNOWN', message: "box asked for an upload it can't need." },
    { attachOnly: true },
  ],
  [
    'say NEED_UPLOAD x64 no curl; sleep 60',
    {
      code: 'INSTALL_FAILED',
      message: 'Neither box nor this computer could download the Quorvane server: HTTP 404',
    },
    { server, fetch: notFound },
  ],
  [
    'say NEED_UPLOAD arm64 no curl; sleep 60',
    {
      message: 'Neither box nor this computer could download the Quorvane server: no download URL',
    },
    { server },
  ],
  [
    'say NEED_UPLOAD x64 no curl; cat >/dev/null; sleep 60',
    { message: 'Neither box nor this computer could download the Quorvane server: cut off' },
    { server, fetch: cut },
  ],
  // The host also ends the upload, which isn't the reason to report.
  [
    'say NEED_UPLOAD x64 no curl; head -c 99999 >/dev/null; say ERROR code=INSTALL_FAILED disk full',
    { code: 'INSTALL_FAILED', message: 'disk full' },
    { server, fetch: endless },
  ],
];

for (const [says, expected, options] of failures) {
  test(`a connect fails with ${expected.message ?? expected.code}`, ON_LINUX, async () => {
    await using host = await SshHost.start();
    await using client = clientOf(host, says, options);
    await assert.rejects(client.connection.connect(), expected);
  });
}

test('an upload extends the timeout of its connect', ON_LINUX, async (t) => {
  // Stands still until the upload, which a slow machine may reach late.
  let passed = 0;
  t.mock.method(performance, 'now', () => passed);
  await using host = await SshHost.start();
  const says = `
    say NEED_UPLOAD x64 no curl; say NEED_UPLOAD x64 again
    gzip -dc > ~/server; ready; sleep 60`;
  const body = Buffer.alloc(5_000_000, 'server');
  const requests: string[] = [];
  const slowly = async (url: string) => {
    requests.push(url);
    passed = 3100;
    await sleep(3100);
    return new Response(body);
  };
  await using client = clientOf(host, says, {
    server,
    fetch: slowly,
    connectTimeoutMs: 3000,
  });
  const session = await client.connection.connect();
  assert.equal(client.home.read('server'), body.toString());
  assert.deepEqual(requests, ['https://downloads.example/x64']);
  assert.equal(client.statuses.at(-2), 'Uploading the Quorvane server to box…');
  assert.deepEqual(session.discovery.httpPort, 0);
});

test(
  "the user sees no words of a host, and calls need the host's HTTP port",
  ON_LINUX,
  async () => {
    await using host = await SshHost.start();
    const says = `
    printf 'no line end'; say STATUS 'click here'; say STATUS installed; say SERVER_GONE
    say FEATURES ui-bootstrap; ready; say FEATURES; echo hidden >&2; ready
    until [ -e ~/gone ]; do sleep 0.1; done; say SERVER_GONE; sleep 60`;
    await using client = clientOf(host, says);
    const { connection, lines, statuses } = client;
    await connection.connect();
    assert.deepEqual(statuses, [
      'Connecting to box…',
      'Installed the Quorvane server on box.',
      'Connecting to the Quorvane server on box…',
    ]);
    assert.ok(lines.includes('[ssh box] Not showing an unknown status: click here'));

    assert.equal(connection.uiBootstrap, true);
    assert.equal(await connection.isResponsive(1), true);
    await assert.rejects(connection.callRemoteLs('exit'), /^Error: Invalid language server method/);
    await assert.rejects(connection.callRemoteLs('Exit'), { code: 'CONNECTION_CLOSED' });
    await assert.rejects(connection.stopRemoteServer(), /has no HTTP port to stop it through/);
    await assert.rejects(connection.mintUiBootstrapToken(), {
      message:
        "The Quorvane server on box didn't give this window a sign-in token (it has no HTTP port).",
      explainsItself: true,
    });

    const disconnected = once(connection, 'disconnected');
    client.home.write('gone', '');
    assert.equal((await disconnected)[0].code, 'LS_STOPPED');
    await assert.rejects(connection.connect(), /can only be called once/);
  },
);

test('a host that reports events without end is ignored after a while', ON_LINUX, async () => {
  await using host = await SshHost.start();
  const lines = ['checking', 'starting', 'nonsense'].map((word) => `$marker STATUS ${word}`);
  await using client = clientOf(host, `yes "${lines.join('\n')}" | head -n 300000; exit 3`);
  await assert.rejects(client.connection.connect(), { code: 'CONNECTION_CLOSED' });
  assert.ok(client.statuses.length < 250, `${client.statuses.length} statuses`);
  assert.ok(client.lines.length < 250, `${client.lines.length} lines`);
});

test("a connect fails if the server's health check keeps failing", ON_LINUX, async (t) => {
  await using host = await SshHost.start();
  let passed = 0;
  t.mock.method(performance, 'now', () => passed);
  const unwell = served(async (_url, init) => {
    assert.equal(new Headers(init?.headers).get('cache-control'), 'no-cache');
    passed += 10_000;
    return new Response('', { status: 503 });
  });
  await using client = clientOf(host, 'ready 9; sleep 60', unwell);
  await assert.rejects(client.connection.connect(), {
    code: 'LS_START_FAILED',
    message: 'The Quorvane server on box did not respond through the SSH tunnel (HTTP 503).',
    deafServer: { version: '1', pid: 7 },
  });
});

test(
  'a server that exits without an answer counts as stopped, unless the connection was lost',
  ON_LINUX,
  async () => {
    await using host = await SshHost.start();
    for (const [says, code] of [['say SERVER_GONE; sleep 60'], ['exit 255', 'CONNECTION_CLOSED']]) {
      const unanswered = served(async (url) => {
        if (url.endsWith('/healthz')) return new Response();
        client.home.write('asked', '');
        throw new Error('no answer');
      });
      const script = `ready 9; until [ -e ~/asked ]; do sleep 0.1; done; ${says}`;
      await using client: SshClient = clientOf(host, script, unanswered);
      await client.connection.connect();
      const failure = await client.connection.stopRemoteServer().catch((error) => error);
      assert.equal(failure?.code, code);
    }
  },
);

test('no request goes through the port of an ssh that has exited', ON_LINUX, async () => {
  await using host = await SshHost.start();
  // A program that ssh has started keeps ssh's output open.
  const says = 'ready 9; until [ -e ~/gone ]; do sleep 0.05; done; sleep 60 & exit 255';
  const exited = Promise.withResolvers<void>();
  const answeredLate = async () => {
    early.home.write('gone', '');
    await exited.promise;
    return new Response();
  };
  await using early: SshClient = clientOf(host, says, served(answeredLate, exited.resolve));
  await assert.rejects(early.connection.connect(), { code: 'CONNECTION_CLOSED' });

  const closed = Promise.withResolvers<void>();
  const answered = served(async () => new Response(), closed.resolve);
  await using client = clientOf(host, says, answered);
  const { connection } = client;
  await connection.connect();
  const disconnected = once(connection, 'disconnected');
  client.home.write('gone', '');
  await closed.promise;
  assert.deepEqual([connection.state, await connection.isResponsive(1000)], ['ready', false]);
  assert.equal((await disconnected)[0].code, 'CONNECTION_CLOSED');
});
