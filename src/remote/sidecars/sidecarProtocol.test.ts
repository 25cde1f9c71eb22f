import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Session, session, WebContentsView } from 'electron';
import { restoreEnvironment } from '../../../test/environment.ts';
import { startShell } from '../../../test/shell.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { AS_ROOT, SshHost } from '../../../test/sshHost.ts';
import { until } from '../../../test/until.ts';
import { registerCustomSchemes } from '../../windows/schemes/customSchemes.ts';
import { openTransport } from '../connection/transport.ts';
import { installRemoteSidecarProtocol, type SidecarConnection } from './sidecarProtocol.ts';

restoreEnvironment();

let stop: () => Promise<void>;
before(async () => {
  registerCustomSchemes();
  ({ stop } = await startShell());
});
after(() => stop());

test("an SSH window shows the pages of its host's sidecars", AS_ROOT, async () => {
  const script = { sidecars: [{ sidecarId: 'acme/Notes', webPort: 5173 }] };
  await using host = await SshHost.start({ ownNetwork: true, script });
  await using client = new SshClient(host, { createTransport: (port) => openTransport('a', port) });
  await client.connection.connect();
  const partition = 'persist:ssh-a';
  installRemoteSidecarProtocol(session.fromPartition(partition), () => client.connection);

  const page = new WebContentsView({ webPreferences: { partition } }).webContents;
  await page.loadURL('data:text/html,<body>');
  const shown = await page.executeJavaScript(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data));
    const src = 'plugin://acme--notes-5173/moved';
    document.body.append(Object.assign(document.createElement('iframe'), { src }));
  })`);
  assert.equal(shown, '/page?moved');
  page.close();

  const browsing = session.fromPartition(partition);
  const answer = await browsing.fetch('plugin://acme--notes-5173//x/y?a=b', {
    method: 'POST',
    headers: { 'x-own': 'kept' },
    body: 'sent',
  });
  assert.equal(await answer.text(), 'POST //x/y?a=b kept sent');
  assert.equal((await browsing.fetch('plugin://acme--other-1/')).status, 404);
});

/** The `plugin://` handler of a window's session, with a fake connection. */
function serve(
  sidecarFetch: (url: string, request: Request) => Promise<Response>,
  port: () => Promise<number | undefined> = async () => 9001,
) {
  let handler: (request: Request) => Promise<Response>;
  const protocol = { handle: (_: string, given: typeof handler) => (handler = given) };
  const window = { protocol } as unknown as Session;
  const state: { connection?: SidecarConnection } = {
    connection: { sidecarFetch: { fetch: sidecarFetch }, sidecars: { port } },
  };
  installRemoteSidecarProtocol(window, () => state.connection);
  const ask = (path = '/') => handler(new Request(`plugin://notes${path}`));
  return { window, state, ask };
}

test('a request whose connection drops gets status 503, not 404', async () => {
  const port = Promise.withResolvers<undefined>();
  const { window, state, ask } = serve(
    async () => new Response('served'),
    () => port.promise,
  );
  const answer = ask();
  const { connection } = state;
  state.connection = undefined;
  port.resolve(undefined);
  assert.equal((await answer).status, 503);
  assert.equal((await ask()).status, 503);
  installRemoteSidecarProtocol(window, () => connection);
  assert.equal((await ask()).status, 404);
});

test('a sidecar that breaks off gives status 502, and one that never answers 504', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const open: Request[] = [];
  const { ask } = serve((url, request) => {
    if (url.endsWith('/broken')) return Promise.reject(new Error('broken'));
    // Once garbage-collected, the request would hear of no abort.
    open.push(request);
    const { signal } = request;
    return new Promise((_, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason)),
    );
  });
  assert.equal((await ask('/broken')).status, 502);
  const silent = ask('/silent');
  // The timer starts once the port is known.
  await new Promise(setImmediate);
  t.mock.timers.tick(60_000);
  assert.equal((await silent).status, 504);
});

test('a host gets 64 requests at a time, in order, and pages are refused when too many wait', async () => {
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  const { ask } = serve((url) => {
    asked.push(url);
    return new Promise((resolve) => answers.push(() => resolve(new Response())));
  });
  const requests = Array.from({ length: 1024 }, (_, i) => ask(`/${i}`));
  assert.equal((await ask()).status, 503);
  assert.equal(asked.length, 64);
  answers[7]?.();
  await requests[7];
  await new Promise(setImmediate);
  assert.deepEqual(asked.slice(64), ['http://127.0.0.1:9001/64']);
  for (let i = 0; i < 1024; i++) {
    const answer = await until('the next request', () => answers[i], { pauseMs: 0 });
    answer();
  }
  assert.ok((await Promise.all(requests)).every(({ status }) => status === 200));
});
