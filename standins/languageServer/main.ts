/**
 * Stand-in for the language server. It takes the real one's command line, environment and input, serves a small Hub
 * page, and answers calls of the application and the page. Rarely used modules are imported where they are needed,
 * since each start of the application waits for this program.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createSecureServer, type Http2ServerRequest, type Http2ServerResponse } from 'node:http2';
import type { AddressInfo, Socket } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import type { JsonValue } from '@bufbuild/protobuf';
import type { ActuatorServiceStandin } from './actuatorService.ts';
import { standinEnvironment } from './environment.ts';
import {
  COMMAND_PATH,
  keyPathOf,
  SCRIPT_ENV,
  type ServerCommand,
  type ServerEvent,
  type ServerScript,
} from './script.ts';

/**
 * Requests under this prefix go to the handler of the actuator service before `ROUTES` is
 * consulted, so they get neither a route nor a 'request' event; those that are admitted appear as
 * 'actuator' events instead.
 */
const ACTUATOR_SERVICE_PATH = '/ryx.actuator_pb.ActuatorService/';
const SERVICE_PATH = '/ryx.language_server_pb.LanguageServerService/';
const BUILD_NUMBER = 700_000_001;
const TOKEN_LIFE_MS = 60_000;
/** Time after which a server on an SSH host ends. It would otherwise outlive a test run that was killed. */
const HOST_LIFE_MS = 15 * 60_000;
const PAGE_DIR = join(import.meta.dirname, 'page');
const CONTENT_TYPES: Record<string, string> = {
  html: 'text/html; charset=utf-8',
  css: 'text/css; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  svg: 'image/svg+xml',
};

const { env } = process;
/**
 * Without the variable the script is an empty object, so each optional behaviour below falls back
 * to its default.
 */
const script: ServerScript = JSON.parse(env[SCRIPT_ENV] ?? '{}');
const flag = { type: 'boolean' } as const;
const value = { type: 'string' } as const;
/**
 * `parseArgs` is strict by default and throws on an option that is not listed, so a new option on
 * the application's command line must be added here, even if nothing reads its value.
 */
const { values: options } = parseArgs({
  options: {
    stamp: flag,
    standalone: flag,
    override_ide_name: value,
    subclient_type: value,
    override_ide_version: value,
    override_user_agent_name: value,
    https_server_port: value,
    csrf_token: value,
    app_data_dir: value,
    api_server_url: value,
    vantel_endpoint: value,
    enable_sidecars: flag,
    host_bridge_url: value,
    read_host_bridge_token_from_stdin: flag,
    headless: flag,
    exit_on_stdin_close: flag,
    persistent_mode: flag,
    workspace_id: value,
  },
});

/**
 * The first usable source wins: environment, then command line, then a random token. With
 * `ignoresToken` set to 'in environment' the command line's token is used; with 'everywhere' both
 * are skipped, and callers that send either of them get a 403 from the application's routes.
 */
const csrfToken =
  (!script.ignoresToken && env.VELMORA_SERVER_CSRF_TOKEN) ||
  (script.ignoresToken !== 'everywhere' && options.csrf_token) ||
  randomUUID();

/**
 * Appends synchronously, so an event is in the file before a `process.exit` that follows it.
 * Without a journal path, events are dropped.
 */
function note(event: ServerEvent): void {
  if (script.journal) appendFileSync(script.journal, `${JSON.stringify(event)}\n`);
}

/** Unused one-time tokens, with the time at which each was made. */
const bootstrapTokens = new Map<string, number>();
/**
 * Differs from `csrfToken`, so the page can ask for `/status` with it but cannot call the routes
 * wrapped in `fromApplication`.
 */
const pageCsrfToken = randomUUID();
/**
 * Holds the promise, not the list: startup goes on while the sidecars start, and GetSidecars waits
 * for them.
 */
const sidecars = startSidecars();
let enabledFlags = script.flags ?? [];
let unavailable = script.unavailable ?? 0;
let refusedMints = script.refusedMints ?? 0;

async function startSidecars() {
  if (!script.sidecars) return [];
  const { startSidecar } = await import('../remoteServer/sidecar.ts');
  return Promise.all(script.sidecars.map(startSidecar));
}

interface Answer {
  status: number;
  body?: unknown;
}

/**
 * A route returns its status and body, and `answer` writes them. The response is passed along for
 * routes that must act once it has been sent.
 */
type Route = (
  request: Http2ServerRequest,
  response: Http2ServerResponse,
) => Answer | Promise<Answer>;

/**
 * Wraps a route so that it runs only with the server's CSRF token and without an Origin header.
 * Browsers add that header to POST requests, so a web page gets a 403 even if it knows the token.
 */
const fromApplication =
  (route: Route): Route =>
  (request, response) => {
    const isAdmin = request.headers['x-parlune-csrf-token'] === csrfToken;
    return isAdmin && !request.headers.origin ? route(request, response) : { status: 403 };
  };

const ROUTES: Record<string, Route> = {
  '/auth/mint': fromApplication(() => {
    // The counters run down one after the other, since the early return leaves the second one
    // alone. With `unavailable` 2 and `refusedMints` 1, the answers are 503, 503, 404 and then a
    // token.
    if (unavailable-- > 0) return { status: 503 };
    if (refusedMints-- > 0) return { status: 404 };
    const bootstrapToken = randomUUID();
    bootstrapTokens.set(bootstrapToken, Date.now());
    return { status: 200, body: { bootstrapToken } };
  }),

  '/auth/trade': async (request) => {
    const { bootstrapToken } = JSON.parse(await text(request));
    const made = bootstrapTokens.get(bootstrapToken);
    // Deleted before its age is checked, so a token is spent by its first use, whether that
    // succeeds or comes too late.
    bootstrapTokens.delete(bootstrapToken);
    if (!made || Date.now() - made > TOKEN_LIFE_MS) return { status: 401 };
    return { status: 200, body: { csrfToken: pageCsrfToken } };
  },

  '/status': (request) => {
    if (request.headers['x-parlune-csrf-token'] !== pageCsrfToken) return { status: 401 };
    return { status: 200, body: { version: options.override_ide_version, pid: process.pid } };
  },

  [`${SERVICE_PATH}GetKestrowFlags`]: fromApplication(() => {
    const experiments = enabledFlags.map((keyString) => ({ keyString }));
    return { status: 200, body: { experimentConfig: { experiments } } };
  }),

  [`${SERVICE_PATH}Exit`]: fromApplication((_, response) => {
    response.on('finish', () => process.exit());
    return { status: 200, body: {} };
  }),

  [`${SERVICE_PATH}GetAllRillowTrajectories`]: fromApplication(() => {
    // Just the number of entries is scripted: with 3 conversations the answer has three random
    // ids, each with an empty summary, and other ids at the next call.
    const names = Array.from({ length: script.conversations ?? 0 }, () => randomUUID());
    const trajectorySummaries = Object.fromEntries(names.map((name) => [name, {}]));
    return { status: 200, body: { trajectorySummaries } };
  }),

  [`${SERVICE_PATH}ListTerminals`]: fromApplication(() => ({ status: 200, body: {} })),

  [`${SERVICE_PATH}GetSidecars`]: fromApplication(async () => ({
    status: 200,
    body: { sidecars: await sidecars },
  })),

  [COMMAND_PATH]: async (request, response) => {
    const command: ServerCommand = JSON.parse(await text(request));
    // The answer is sent first, as some commands end the process.
    response.on('finish', () => execute(command));
    return { status: 200, body: {} };
  },
};

/**
 * Runs after the answer to the command has been sent, so a test learns of the outcome through the
 * journal, the output or the end of the process, not through the response.
 */
function execute(command: ServerCommand): void {
  switch (command.do) {
    case 'exit':
      process.exit(command.code);
      break;
    case 'crash':
      process.stderr.write(
        'serving\npanic: told to crash\n\ngoroutine 1 [running]:\nmain.main()\n',
      );
      process.exit(2);
      break;
    case 'print':
      // Chained to the previous print, so that the lines of two commands don't mix while the first
      // one waits for a slow reader. Without `megabytes` the limit is 0, which prints the line
      // once.
      printed = printed.then(() => print(`${command.line}\n`, (command.megabytes ?? 0) * 2 ** 20));
      break;
    case 'setFlags':
      enabledFlags = command.flags;
      break;
    case 'signIn':
      void import('../remoteServer/signIn.ts').then(({ signIn }) =>
        signIn(command.port, command.state, (callback) => note({ event: 'signedIn', callback })),
      );
      break;
    case 'callBridge':
      void callBridge(command.procedure);
      break;
    case 'actuate':
      void actuate(command.actuatorType, command.request);
  }
}

/** Calls the application's host bridge, with the token from the first line of the input. */
async function callBridge(procedure: string): Promise<void> {
  // `input` holds everything read so far, so the application must have written its token line
  // before a test sends this command.
  const [token] = input.split('\n', 1);
  const path = `/ryx.host_bridge_pb.HostBridgeService/${procedure}`;
  const response = await fetch(`${options.host_bridge_url}${path}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: '{}',
  });
  note({ event: 'bridge', status: response.status, answer: await response.json() });
}

async function actuate(actuatorType: string, request: JsonValue): Promise<void> {
  // `sendRequest` looks for the subscription in the service's journal, so an actuator of this type
  // must have subscribed before.
  const { sendRequest } = await import('./actuatorJson.ts');
  sendRequest(await serveActuators(), actuatorType, request);
}

let printed = Promise.resolve();

/** Prints the text at least once, and until so many bytes are printed. */
async function print(text: string, bytes: number): Promise<void> {
  // The counter starts at 0 and grows by the text's length. A line of 1023 ASCII characters plus
  // its newline, with a limit of 1 megabyte, is written 1024 times. This `printed` is a number
  // that hides the promise of the same name outside.
  for (let printed = 0; printed === 0 || printed < bytes; printed += text.length) {
    // A full buffer makes `write` return false; waiting for 'drain' keeps large outputs from
    // piling up in memory.
    if (!process.stdout.write(text)) await once(process.stdout, 'drain');
  }
}

let actuatorService: Promise<ActuatorServiceStandin> | undefined;

/** Loads the actuator service at the first call, since most runs don't need it. */
function serveActuators(): Promise<ActuatorServiceStandin> {
  // Stores the promise at once, so calls that arrive during the import share one service. With
  // two, a request could be sent through a journal that lacks the subscription.
  actuatorService ??= makeActuatorService();
  return actuatorService;
}

async function makeActuatorService(): Promise<ActuatorServiceStandin> {
  const { ActuatorServiceStandin } = await import('./actuatorService.ts');
  const { jsonOf } = await import('./actuatorJson.ts');
  const service = new ActuatorServiceStandin({ csrfToken });
  // Returns nothing to wait for, so recording doesn't delay the service's answer.
  service.onCall = (received) =>
    note({ event: 'actuator', call: received.call, message: jsonOf(received) });
  return service;
}

async function answer(request: Http2ServerRequest, response: Http2ServerResponse): Promise<void> {
  const { method, url, headers } = request;
  if (url.startsWith(ACTUATOR_SERVICE_PATH)) {
    return (await serveActuators()).handler(request, response);
  }
  const { pathname } = new URL(url, 'https://localhost');
  // Routes exist for POST only. A GET counts as 200 and is answered with a page file below;
  // another method, or a POST to an unknown path, gets a 404.
  const route = method === 'POST' ? ROUTES[pathname] : undefined;
  const { status, body } = route
    ? await route(request, response)
    : { status: method === 'GET' ? 200 : 404 };
  // Noted after the route has run, so that the event has its status. Commands are left out, since
  // they come from the test itself.
  if (pathname !== COMMAND_PATH) note({ event: 'request', method, url, headers, status });
  if (method === 'GET') return sendPageFile(pathname, response);
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

/** Sends a file of the page. All other addresses give the page itself, which reads its address. */
function sendPageFile(pathname: string, response: Http2ServerResponse): void {
  // Accepts a single name directly under the root, so a path can't lead out of `PAGE_DIR`:
  // `/hub.js` is sent as it is, while `/a/hub.js` gives the page.
  const name = /^\/[\w-]+\.(css|js|svg)$/.test(pathname) ? pathname : '/index.html';
  const type = CONTENT_TYPES[name.replace(/.*\./, '')];
  const body = name === '/theme.css' ? themeStyle() : readFileSync(join(PAGE_DIR, name));
  response.writeHead(200, { 'content-type': type }).end(body);
}

/** Style sheet for the theme that the user has chosen. The application's windows use the same setting. */
function themeStyle(): string {
  let mode = 'DARK';
  try {
    const settings = readFileSync(join(homedir(), '.ostrel/config/config.json'), 'utf8');
    mode = JSON.parse(settings).userSettings.themeMode;
  } catch {
    // The user has chosen no theme.
  }
  // INHERIT takes precedence: a mode that contains it gives `light dark`, which lets the system
  // decide. Otherwise LIGHT gives `light`, and anything else `dark`.
  const own = mode.includes('LIGHT') ? 'light' : 'dark';
  return `:root { color-scheme: ${mode.includes('INHERIT') ? 'light dark' : own} }`;
}

function serve(): void {
  // The script's certificate comes first, so a test can serve one that the application doesn't
  // trust.
  const certificate =
    script.certificate ??
    env.VMR_LS_PINNED_CERT_PATH ??
    // On an SSH host, the application's environment variables are missing.
    (options.persistent_mode && standinEnvironment().VMR_LS_PINNED_CERT_PATH);
  if (!certificate) throw new Error('VMR_LS_PINNED_CERT_PATH names no certificate to serve with');
  const server = createSecureServer({
    cert: readFileSync(certificate),
    key: readFileSync(keyPathOf(certificate)),
    allowHTTP1: true,
  });
  // Stays true until the timer in the listen callback ends, so the period counts from the time the
  // port is open.
  let isEarly = Boolean(script.deafForMs);
  // Looks for the file at each connection, so the server begins to answer as soon as a test
  // creates it.
  const isDeaf = () =>
    isEarly || (script.deafUntil && !existsSync(join(homedir(), script.deafUntil)));
  // Runs before the TLS server's own listener, so the client loses its connection before any
  // handshake.
  server.prependListener('connection', (socket: Socket) => isDeaf() && socket.destroy());
  const onRequest = (request: Http2ServerRequest, response: Http2ServerResponse) => {
    answer(request, response).catch((error) => response.writeHead(500).end(String(error)));
  };
  server.on('request', onRequest);
  server.listen(Number(options.https_server_port), '127.0.0.1', () => {
    const { port } = server.address() as AddressInfo;
    setTimeout(() => (isEarly = false), script.deafForMs ?? 0);
    note({ event: 'port', port });
    // Also skips the tunnel, so neither the output nor the discovery file tells the port; the
    // journal still has it.
    if (script.noPortLine) return;
    if (options.persistent_mode) {
      void serveTunnel(port, onRequest as unknown as RequestListener);
    }
    console.log(`Language server listening on random port at ${port} for HTTPS`);
  });
}

/** On an SSH host, also listens on a plain HTTP port, and writes both ports into a file for the application. */
async function serveTunnel(httpsPort: number, onRequest: RequestListener): Promise<void> {
  const { createServer } = await import('node:http');
  const { announceServer } = await import('../remoteServer/discoveryFile.ts');
  // `unref` keeps this timer from holding the process open by itself.
  setTimeout(() => process.exit(), HOST_LIFE_MS).unref();
  const server = createServer(onRequest).listen(0, '127.0.0.1', () => {
    const { port } = server.address() as AddressInfo;
    // Called once the plain server listens, because its port is known only then.
    announceServer(options.app_data_dir ?? '', options.workspace_id ?? '', {
      pid: Number(env.HUB_STANDIN_PID ?? process.pid),
      httpsPort,
      httpPort: port,
      lspPort: 0,
      lsVersion: options.override_ide_version ?? '0',
      csrfToken,
    });
  });
}

/** Ends this program when its parent process has ended, even if that was killed. */
function endWithParent(): void {
  const parent = process.ppid;
  // An orphaned process gets another parent, so a changed parent id shows that the old one has
  // ended. This is checked four times a second.
  setInterval(() => process.ppid === parent || process.exit(), 250).unref();
  // Writing fails once the reader of the output is gone, which is another sign that nobody needs
  // this server.
  process.stdout.on('error', () => process.exit());
}

let input = '';

/**
 * Decoding as a stream keeps characters whole that are split between two chunks. The end is noted
 * before a possible exit, so it is in the journal either way.
 */
function readInput(): void {
  process.stdin.setEncoding('utf8');
  process.stdin.on('data', (text: string) => {
    input += text;
    note({ event: 'stdin', text });
  });
  process.stdin.on('end', () => {
    note({ event: 'stdinEnd' });
    if (options.exit_on_stdin_close) process.exit();
  });
}

/**
 * The stamp is printed without serving or recording anything. Otherwise `firstWords` comes before
 * `exitAtStart`, so a test can have a server that prints something and then fails.
 */
function main(): void {
  if (options.stamp) {
    console.log(`Built at CL: ${BUILD_NUMBER}`);
    return;
  }
  endWithParent();
  note({
    event: 'start',
    pid: process.pid,
    args: process.argv.slice(2),
    env: env as Record<string, string>,
  });
  if (script.firstWords) console.log(script.firstWords);
  // Compared with undefined, since 0 is a valid exit code here.
  if (script.exitAtStart !== undefined) process.exit(script.exitAtStart);
  // A listener replaces Node's default of ending at SIGTERM, so with `ignoreSigterm` the signal is
  // recorded and the server runs on.
  process.on('SIGTERM', (signal) => {
    note({ event: 'signal', signal });
    if (!script.ignoreSigterm) process.exit();
  });
  readInput();
  serve();
}

// Must stay below the `let` and `const` declarations, which can't be read before they are
// initialised.
main();
