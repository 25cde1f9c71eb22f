/*
 * Tests the sign-in relay with real listeners on loopback ports, while plain functions play the
 * host, the browser and the user's answers. A test hands an address to a relay, reads the
 * application's `state` from the address that was opened, and requests the callback as a browser
 * would. What the relay did is then read from the recorded arrays. Rate limits and port ownership
 * reach beyond a single relay, so tests use new destinations and free ports unless they are about
 * that sharing.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { test } from 'node:test';
import { signInUrl } from '../../../standins/remoteServer/signIn.ts';
import { getFreeLoopbackPort } from '../../../test/freePort.ts';
import { until } from '../../../test/until.ts';
import { SignInRelay, type SignInRelayOptions } from './signInRelay.ts';
import { authSuccessUrl } from './signInReturn.ts';

const SUCCESS = authSuccessUrl('quorvane');

/**
 * Limits are remembered by destination for as long as the process runs. With one shared name, the
 * sixth sign-in within a minute would be refused, whichever test it came from.
 */
let hosts = 0;

/** The relay of one connection, with a record of what it did. */
function relayTo(options: Partial<SignInRelayOptions> = {}) {
  const closing = new AbortController();
  const opened: URL[] = [];
  const lines: string[] = [];
  const errors: string[] = [];
  /** Addresses that the host was sent. */
  const relayed: string[] = [];
  const relay = new SignInRelay({
    destination: `box-${++hosts}`,
    label: 'box & co',
    closing: closing.signal,
    fetch: async (url) => {
      relayed.push(url);
      return new Response('', { status: 200 });
    },
    log: (line) => lines.push(line),
    onError: ({ message }) => errors.push(message),
    openExternal: async (url) => opened.push(new URL(url)),
    confirmOrganizationSignIn: async () => true,
    confirmLoopbackSignIn: async () => true,
    successUrl: SUCCESS,
    ...options,
  });
  // Aborts first, so that a question still pending counts as unanswered even if the user says yes
  // later.
  const end = async () => {
    closing.abort();
    await relay.close();
  };
  return { relay, opened, lines, errors, relayed, end };
}

/** A sign-in that a plug-in of the host may open in its window. */
function pluginSignIn(port: number): string {
  // Just enough for `classifyLoopbackSignInUrl`: the `state` has 8 characters, the fewest it
  // accepts. There is no `prompt`, so the relay has to add one.
  const params = new URLSearchParams({
    client_id: 'x',
    response_type: 'code',
    code_challenge: 'y',
    code_challenge_method: 'S256',
    state: '12345678',
    redirect_uri: `http://127.0.0.1:${port}/cb`,
  });
  return `https://id.example/login?${params}`;
}

const visit = (url: string, init?: RequestInit) => fetch(url, { redirect: 'manual', ...init });

async function isFree(port: number): Promise<boolean> {
  const server = createServer().listen(port, '127.0.0.1');
  // `once` rejects if the server emits an error first, as it does when the port is taken.
  const isFree = await once(server, 'listening').then(
    () => true,
    () => false,
  );
  server.close();
  return isFree;
}

/**
 * Polls, because the listener closes only after the connection of its answer has closed, which may
 * be after the browser has the answer.
 */
const untilFree = (port: number) => until('the callback port to close', () => isFree(port));

test("only the callback with the application's state is passed on, with the host's own state", async () => {
  const port = await getFreeLoopbackPort();
  const { relay, opened, relayed } = relayTo();
  await relay.handleOpenUrl(signInUrl(port, 'its state'));
  const state = opened[0]?.searchParams.get('state') ?? '';
  assert.match(state, /^[\w-]{32}$/);
  // `a+b` has no equals sign, and writing the query anew with `URLSearchParams` would add one. It
  // must arrive unchanged, since only the `state` part may be replaced.
  const callback = `http://127.0.0.1:${port}/auth/callback?code=%7E1&state=${state}&a+b`;
  // The browser sends the cookies of all servers on `localhost`.
  const cookie = 'a=b;'.repeat(40_000);
  // Wrong method, wrong path, the host's `state` instead of the application's, and the right
  // `state` twice. None of them may use up the listener, which takes a single callback.
  const strangers: [url: string, method?: string][] = [
    [callback, 'POST'],
    [callback.replace('callback?', 'callback/?')],
    [callback.replace(state, 'its%20state')],
    [`${callback}&state=${state}`],
  ];
  for (const [url, method] of strangers) {
    assert.equal((await visit(url, { method })).status, 404, `${method} ${url}`);
  }
  // The cookie has 160,000 bytes, far above Node's default limit for headers but below the 262,144
  // that the listener allows.
  const answer = await visit(callback, { headers: { cookie } });
  assert.deepEqual([answer.status, answer.headers.get('location')], [302, SUCCESS]);
  const [url] = relayed;
  assert.equal(url, `http://127.0.0.1:${port}/auth/callback?code=%7E1&state=its%20state&a+b`);
  assert.equal(relayed.length, 1);
  await untilFree(port);
});

test('the browser shows whether the sign-in succeeded', async () => {
  // The message stands for one that contains the sign-in code. The log may name only `ECONNRESET`.
  const failure = Object.assign(new Error('with the code'), { code: 'ECONNRESET' });
  // A status from 200 to 399 counts as success. So the host's 404 reaches the browser as 502,
  // while its 302 leads to the success page.
  const cases: [fetch: SignInRelayOptions['fetch'], status: number, text: string][] = [
    [
      async () => new Response('', { status: 404 }),
      502,
      "Quorvane on box &amp; co couldn't finish signing in (HTTP 404)",
    ],
    [() => Promise.reject(failure), 502, "Quorvane couldn't reach box &amp; co"],
    [async () => new Response(null, { status: 302 }), 302, ''],
  ];
  for (const [fetch, status, text] of cases) {
    const port = await getFreeLoopbackPort();
    const { relay, opened, lines } = relayTo({ fetch });
    await relay.handleOpenUrl(signInUrl(port, 'state'));
    const state = opened[0]?.searchParams.get('state');
    const answer = await visit(`http://127.0.0.1:${port}/auth/callback?state=${state}`);
    assert.equal(answer.status, status);
    assert.ok((await answer.text()).includes(text), text);
    assert.ok(!lines.some((line) => line.includes('the code')));
  }
});

test("a sign-in of a host's page needs the user's yes, and a callback from the same server", async () => {
  const port = await getFreeLoopbackPort();
  const asked: string[] = [];
  const declined = relayTo({
    confirmLoopbackSignIn: async (origin) => {
      asked.push(origin);
      return false;
    },
  });
  await declined.relay.openFromWindow(pluginSignIn(port));
  assert.deepEqual(asked, ['https://id.example']);
  assert.deepEqual(declined.opened, []);
  // The port is taken only after a yes, so a declined sign-in leaves it free.
  assert.ok(await isFree(port));

  const { relay, opened, relayed } = relayTo();
  await relay.openFromWindow(pluginSignIn(port));
  assert.equal(opened[0]?.searchParams.get('prompt'), 'consent');
  const state = opened[0]?.searchParams.get('state');
  const answer = await visit(
    `http://127.0.0.1:${port}/cb?state=${state}&iss=https%3A%2F%2Fevil.example`,
  );
  assert.equal(answer.status, 400);
  assert.deepEqual(relayed, []);
  await untilFree(port);
});

test('a yes after the connection has ended opens nothing', async () => {
  const port = await getFreeLoopbackPort();
  const answer = Promise.withResolvers<boolean>();
  let questions = 0;
  const confirmLoopbackSignIn = () => {
    questions++;
    return answer.promise;
  };
  const { relay, opened, end } = relayTo({ confirmLoopbackSignIn });
  const done = relay.openFromWindow(pluginSignIn(port));
  // The question is asked before the first `await` yields, so it is already counted here.
  assert.equal(questions, 1);
  await end();
  answer.resolve(true);
  await done;
  assert.deepEqual(opened, []);
  assert.ok(await isFree(port));
});

test('a sign-in fails if its port is in use, and works when the port is free again', async () => {
  const port = await getFreeLoopbackPort();
  const program = createServer().listen(port, '127.0.0.1');
  await once(program, 'listening');
  const { relay, opened, errors, end } = relayTo();
  await relay.handleOpenUrl(signInUrl(port, 'first'));
  assert.equal(errors.length, 1);
  assert.match(
    errors[0] ?? '',
    new RegExp(`^Local port ${port} is in use, .*\\(listen EADDRINUSE`),
  );
  assert.deepEqual(opened, []);
  await new Promise((resolve) => program.close(resolve));
  // The failed attempt counts as opened, too. The same address would be refused for 30 seconds, so
  // this one has another `state`.
  await relay.handleOpenUrl(signInUrl(port, 'second'));
  assert.equal(opened.length, 1);
  await end();
});

test("a sign-in that the user doesn't finish times out", async () => {
  const port = await getFreeLoopbackPort();
  const { relay, lines } = relayTo({ ttlMs: 20 });
  await relay.handleOpenUrl(signInUrl(port, 'state'));
  await untilFree(port);
  // The line is logged before the listeners close, so it is there once the port is free.
  assert.equal(lines.at(-1), 'Gave up waiting for the sign-in callback.');
});

test('two connections to the same server open its sign-in only once', async () => {
  const port = await getFreeLoopbackPort();
  const [first, second] = [relayTo(), relayTo()];
  const url = signInUrl(port, 'state');
  await Promise.all([first.relay.handleOpenUrl(url), second.relay.handleOpenUrl(url)]);
  assert.deepEqual([first.opened.length, second.opened.length], [1, 0]);
  const line = `Sign-in callback port ${port} is handled by another connection.`;
  assert.deepEqual(second.lines, [line]);
  await first.end();
  // The refused attempt wasn't counted, as the port's owner is checked before the limits. So the
  // same address works at once when the first connection has gone.
  await second.relay.handleOpenUrl(url);
  assert.equal(second.opened.length, 1);
  await second.end();
});

test('a host can’t flood the user with sign-ins', async (t) => {
  let now = 0;
  // The limits read this clock, so the test can move through a minute without waiting.
  t.mock.method(performance, 'now', () => now);
  const port = await getFreeLoopbackPort();
  const destination = 'flooding';
  const { relay, opened, lines, end } = relayTo({ destination });
  const open = (state: string) => relay.handleOpenUrl(signInUrl(port, state));
  await open('1');
  await open('1');
  assert.equal(lines.at(-1), 'Not opening the same sign-in URL again so soon.');
  now = 31_000;
  // At 31 seconds the first address may be opened again, as 30 have passed. With the entry from 0
  // that makes five after `4`, so `5` is refused.
  for (const state of ['1', '2', '3', '4', '5']) await open(state);
  assert.equal(opened.length, 5);
  assert.equal(lines.at(-1), 'Not opening more than 5 sign-in URLs a minute.');
  // The entry from 0 is now exactly 60 seconds old and no longer counts. Four remain, which leaves
  // room for one.
  now = 60_000;
  await open('5');
  assert.equal(opened.length, 6);
  await end();

  // New connections don't reset the limit.
  const mismatch = signInUrl(port, 'state').replace('S256', 'plain');
  const connections = Array.from({ length: 9 }, () => relayTo({ destination }));
  for (const [index, next] of connections.entries()) {
    await next.relay.handleOpenUrl(signInUrl(port, `${index}`));
    await next.relay.handleOpenUrl(mismatch);
    await next.end();
  }
  // The host's memory still holds five sign-ins, four from 31 seconds and one from 60, so nothing
  // opens. The nine mismatches give one error, since each kind is reported once in ten minutes.
  assert.deepEqual(
    [connections.flatMap((each) => each.opened), connections.flatMap((each) => each.errors).length],
    [[], 1],
  );
});

test('other addresses are opened unchanged, or refused', async () => {
  const { relay, opened, lines, errors } = relayTo();
  const broken = signInUrl(4321, 'state').replace('S256', 'plain');
  const local = 'https://id.example/?redirect_uri=http://10.0.0.1/';
  // The repeated address is refused both times but reported once.
  for (const url of ['https://a.example/b', 'http://169.254.169.254/', 'mailto:a', local, local]) {
    await relay.openFromWindow(url);
  }
  // The last address has an origin that the server doesn't sign in with, so it is only logged. The
  // user sees an error for `broken` alone.
  for (const url of [broken, broken, 'https://a.example/']) await relay.handleOpenUrl(url);
  assert.deepEqual(opened.map(String), ['https://a.example/b']);
  assert.equal(errors.length, 2);
  assert.match(errors[0] ?? '', /^box & co asked to open a sign-in at https:\/\/id\.example that/);
  assert.match(errors[1] ?? '', /^The sign-in request of the Quorvane server on box & co doesn't/);
  assert.equal(lines.at(-1), 'Not opening https://a.example: it is not a sign-in URL.');
});
