/*
 * Starts a real bridge on the loopback interface for each test and talks to it over HTTP. The RPC
 * calls go through a Connect client that adds the token, while refusals are provoked by raw
 * requests with chosen headers. The running bridge and the outcome of an update are shared
 * variables, set again before each test.
 */
import assert from 'node:assert/strict';
import { Agent, request } from 'node:http';
import { connect as connectTo } from 'node:net';
import { afterEach, beforeEach, test } from 'node:test';
import { type Client, Code, createClient } from '@connectrpc/connect';
import { createConnectTransport } from '@connectrpc/connect-node';
import { until } from '../../test/until.ts';
import { type HostBridgeServerHandle, startHostBridgeServer } from './hostBridge.ts';
import { HostBridgeService } from './proto/gen/host_bridge_pb.js';

const status = { currentVersion: '1.0.0', latestVersion: '1.1.0', updateAvailable: true };
let bridge: HostBridgeServerHandle;
let applyUpdate: () => boolean;

beforeEach(async () => {
  applyUpdate = () => true;
  bridge = await startHostBridgeServer({
    getUpdateStatus: () => status,
    // Wrapped, so that the variable is read at each call and a test can change the outcome while
    // the server runs.
    applyUpdate: () => applyUpdate(),
  });
});
afterEach(() => bridge.close());

function connect(useBinaryFormat: boolean): Client<typeof HostBridgeService> {
  const transport = createConnectTransport({
    baseUrl: bridge.url,
    httpVersion: '1.1',
    useBinaryFormat,
    interceptors: [
      (next) => (call) => {
        // The scheme is in lower case, as its case mustn't matter to the server.
        call.header.set('Authorization', `bearer ${bridge.token}`);
        return next(call);
      },
    ],
  });
  return createClient(HostBridgeService, transport);
}

for (const format of ['JSON', 'binary']) {
  test(`the language server asks for updates and applies them, in ${format}`, async () => {
    const client = connect(format === 'binary');
    const answer = await client.getUpdateStatus({});
    assert.equal(answer.status?.latestVersion, '1.1.0');
    assert.equal(answer.status?.updateAvailable, true);
    assert.equal((await client.applyUpdate({})).accepted, true);
    applyUpdate = () => {
      throw new Error('no');
    };
    await assert.rejects(client.applyUpdate({}), { code: Code.Internal });
    assert.equal((await client.getUpdateStatus({})).status?.currentVersion, '1.0.0');
  });
}

interface Answer {
  status?: number;
  body: string;
}

/** Posts a request. With an empty `host` it has no Host header. */
function post({ host, ...others }: Record<string, string>, agent?: Agent): Promise<Answer> {
  // Without a `host` key Node adds the Host header from the URL, which is the one that the bridge
  // expects. For an empty one `setHost` has to be false, or Node would add it there too.
  const headers = host ? { host, ...others } : others;
  const path = '/ryx.host_bridge_pb.HostBridgeService/GetUpdateStatus';
  return new Promise((resolve, reject) => {
    request(bridge.url + path, { method: 'POST', headers, agent, setHost: host !== '' })
      .on('response', async (response) => {
        const body = (await response.toArray()).join('');
        resolve({ status: response.statusCode, body });
      })
      .on('error', reject)
      .end('{}');
  });
}

test('a caller without the right host name and token learns nothing', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const authorization = `Bearer ${bridge.token}`;
  const localhost = bridge.url.replace('http://127.0.0.1', 'localhost');
  const forbidden = { status: 403, body: '{"error":"forbidden"}' };
  const unauthorized = { status: 401, body: '{"error":"unauthorized"}' };
  // The host is checked before the token, so the third case gets 403. Node would answer its odd
  // Expect header with 417 if the bridge didn't handle that event. A word after the token makes
  // the header malformed, hence 'missing'. The last two are well-formed: one has 63 of 64
  // characters, the other the right length but another text.
  const cases: [Record<string, string>, Answer, string][] = [
    [{ host: localhost, authorization }, forbidden, `unexpected Host header (${localhost})`],
    [{ host: '', authorization }, forbidden, 'unexpected Host header'],
    [{ host: localhost, expect: 'odd' }, forbidden, `unexpected Host header (${localhost})`],
    [{}, unauthorized, 'missing bearer token'],
    [{ authorization: `${authorization} more` }, unauthorized, 'missing bearer token'],
    [{ authorization: authorization.slice(0, -1) }, unauthorized, 'bad bearer token'],
    [{ authorization: `Bearer ${'0'.repeat(64)}` }, unauthorized, 'bad bearer token'],
  ];
  // Each refusal logs one line, in the order of the requests, so a case and its warning have the
  // same index.
  for (const [index, [headers, expected, reason]] of cases.entries()) {
    assert.deepEqual(await post(headers), expected, reason);
    const line = `[HostBridgeServer] Rejected request: ${reason}`;
    assert.equal(warn.mock.calls[index]?.arguments[0], line);
  }
});

test("other programs' connections fill neither the log nor the open files, nor block the language server", async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  for (let i = 0; i < 60; i++) await post({ host: 'x'.repeat(5000) });
  const logged = warn.mock.calls.map((call) => String(call.arguments[0]));
  assert.equal(logged.length, 50);
  // A line has 37 characters before the reason, 22 of reason and 203 for the shortened host name
  // in its brackets: 262 in all.
  assert.ok(logged.join('').length < 50 * 300);

  const port = Number(URL.parse(bridge.url)?.port);
  let closed = 0;
  const sockets = Array.from({ length: 60 }, () =>
    connectTo(port, '127.0.0.1').on('close', () => closed++),
  );
  // The bridge keeps 50 connections that haven't shown the token and drops the oldest beyond that,
  // so 60 silent ones lose ten.
  await until('the end of ten connections', () => closed >= 10);
  await connect(false).getUpdateStatus({});
  // Idle connections end after five seconds. If some are still open, the answer didn't wait for
  // that.
  assert.ok(closed < sockets.length, 'it waited for the silent connections to end');
  for (const socket of sockets) socket.destroy();
});

test('closing never waits for a connection that is only kept open', async () => {
  const agent = new Agent({ keepAlive: true });
  await post(
    { authorization: `Bearer ${bridge.token}`, 'content-type': 'application/json' },
    agent,
  );
  const start = performance.now();
  await bridge.close();
  // Less than the idle timeout of 5000 ms, which would end the connection anyway and hide a close
  // that waits.
  assert.ok(performance.now() - start < 4000);
  agent.destroy();
  // `afterEach` closes the bridge again, and closing a stopped server rejects, so it gets a
  // running one.
  bridge = await startHostBridgeServer({ getUpdateStatus: () => status, applyUpdate });
});
