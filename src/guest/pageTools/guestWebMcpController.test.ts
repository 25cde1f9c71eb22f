import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { playAllHosts } from '../../../test/allHosts.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { GuestWebMcpController } from './guestWebMcpController.ts';

const register = (name: string, execute: string) =>
  `document.modelContext.registerTool({ name: '${name}', description: 'Does\\n it', execute: ${execute} });`;
const TOOLS = `<script>
  ${register('add', 'async ({ a, b }) => a + b')}
  ${register('wait', '() => new Promise(() => document.title = "waiting")')}
</script>`;
const pages: Record<string, string> = {
  '/': `${TOOLS}<iframe src="/frame"></iframe>`,
  '/frame': `<script>${register('inner', '() => 1')}</script>`,
  '/next': `<script>${register('other', '() => 1')}</script>`,
  '/shop': `${TOOLS}<iframe src="http://www.payments.quorvane.example/button"></iframe>`,
};
/** The response to the page's request for `/held`. The test sends it. */
const held = Promise.withResolvers<ServerResponse>();
const server = createServer(({ url = '' }, response) => {
  if (url === '/held') return held.resolve(response);
  response.setHeader('content-type', 'text/html').end(pages[url] ?? '');
});

let stop: () => Promise<void>;
let hosts: Awaited<ReturnType<typeof playAllHosts>>;
before(async () => {
  ({ stop } = await startShell());
  hosts = await playAllHosts(server);
});
after(async () => {
  hosts.close();
  await stop();
});

const HUB_PAGE = { id: 5 } as WebContents;

async function openGuest(pageTools: GuestWebMcpController, url = 'http://localhost/') {
  const webPreferences = { partition: 'tools', enableBlinkFeatures: 'WebMCP' };
  const guest = new WebContentsView({ webPreferences }).webContents;
  pageTools.noteGuestCreated(guest.id, true);
  await hosts.lead(guest.session);
  await guest.loadURL(url);
  const call = (name: string, args = {}, callId = name) => {
    const request = { callId, name, argsJson: JSON.stringify(args) };
    return pageTools.callTool(guest, HUB_PAGE, guest.getURL(), request);
  };
  const names = async () => {
    const list = await pageTools.listTools(guest, guest.getURL());
    return list.ok ? list.tools.map((tool) => tool.name) : list.errorCode;
  };
  const waiting = () => until('the call', () => guest.getTitle() === 'waiting');
  return { guest, call, names, waiting };
}

test("a page's tools can be listed, called and cancelled until it navigates", async (t) => {
  const pageTools = new GuestWebMcpController();
  pageTools.setEnabled(true);
  const { guest, call, names, waiting } = await openGuest(pageTools);
  t.after(() => guest.close());
  const [first] = await Promise.all([pageTools.listTools(guest, 'http://localhost'), names()]);
  assert.deepEqual(first.ok && first.tools[0], { name: 'add', description: 'Does  it' });
  assert.deepEqual(await names(), ['add', 'wait']);
  assert.deepEqual(await call('add', { a: 1, b: 2 }), { ok: true, resultJson: '3' });
  assert.equal((await call('gone')).ok, false);

  const cancelled = call('wait');
  await waiting();
  assert.equal((await call('wait')).ok, false);
  assert.equal(pageTools.cancelToolCall(guest.id, 'wait', HUB_PAGE.id), true);
  assert.partialDeepStrictEqual(await cancelled, { errorCode: 'CANCELLED' });

  await guest.executeJavaScript('void (document.title = "")');
  await until('the old title to go', () => guest.getTitle() !== 'waiting');
  const left = call('wait');
  await waiting();
  await guest.loadURL('http://localhost/next');
  assert.partialDeepStrictEqual(await left, { errorCode: 'NAVIGATED' });
  assert.deepEqual(await names(), ['other']);

  await guest.loadURL('http://localhost/');
  assert.deepEqual(await names(), ['add', 'wait']);
  const open = call('wait');
  await waiting();
  pageTools.setEnabled(false);
  assert.partialDeepStrictEqual(await open, {
    errorCode: 'OUTCOME_UNKNOWN',
    error: 'WebMCP is disabled',
  });
  assert.equal(await names(), 'WEBMCP_DISABLED');
});

test('only secure pages without sign-ins and payments may offer tools', async (t) => {
  const pageTools = new GuestWebMcpController();
  pageTools.setEnabled(true);
  const { guest, call, names } = await openGuest(pageTools, 'http://localhost/shop');
  t.after(() => guest.close());
  assert.equal(await names(), 'IDP_OR_PAYMENT_BLOCKED');
  await guest.loadURL('http://a.test/');
  assert.equal(await names(), 'INSECURE_CONTEXT');
  const others = ['http://a.test:8080/', 'null', '', 5];
  for (const origin of others) {
    assert.partialDeepStrictEqual(await pageTools.listTools(guest, origin), {
      errorCode: 'ORIGIN_MISMATCH',
    });
  }
  const none = { ok: true, nativeAvailable: false, tools: [] };
  await guest.loadURL('about:blank');
  assert.deepEqual(await pageTools.listTools(guest, 'http://any.test'), none);
  assert.partialDeepStrictEqual(await call('add'), {
    errorCode: 'TOOL_NOT_FOUND',
    error: 'Tool "add" not found',
  });

  pageTools.noteGuestDisposed(guest.id);
  await guest.loadURL('http://localhost/');
  assert.deepEqual(await pageTools.listTools(guest, 'http://localhost/'), none);

  pageTools.noteGuestCreated(guest.id, true);
  guest.forcefullyCrashRenderer();
  await once(guest, 'render-process-gone');
  assert.equal(await names(), 'GUEST_UNAVAILABLE');
});

test("listing tools doesn't attach the debugger to a tab that has closed meanwhile", async (t) => {
  const pageTools = new GuestWebMcpController();
  pageTools.setEnabled(true);
  const { guest, names } = await openGuest(pageTools);
  const { debugger: connection } = guest;
  const attach = connection.attach.bind(connection);
  const wasDestroyed: boolean[] = [];
  t.mock.method(connection, 'attach', (version: string) => {
    wasDestroyed.push(guest.isDestroyed());
    attach(version);
  });
  const asked = names();
  guest.close();
  assert.equal(await asked, 'GUEST_UNAVAILABLE');
  assert.deepEqual(wasDestroyed, [false]);
});

test("a page whose tools can't be read is reported as unavailable, not as one without tools", async (t) => {
  const pageTools = new GuestWebMcpController();
  pageTools.setEnabled(true);
  const { guest, names } = await openGuest(pageTools);
  t.after(() => guest.close());
  const { debugger: connection } = guest;
  const send = connection.sendCommand.bind(connection);
  const { mock } = t.mock.method(connection, 'sendCommand', (method: string, ...rest: []) =>
    method === 'WebMCP.enable' ? Promise.reject(new Error('Not now')) : send(method, ...rest),
  );
  assert.equal(await names(), 'GUEST_UNAVAILABLE');
  mock.restore();
  assert.deepEqual(await names(), ['add', 'wait']);
});

test('listing tools times out on a page that hangs', async (t) => {
  const pageTools = new GuestWebMcpController({ syncTimeoutMs: 100 });
  pageTools.setEnabled(true);
  const { guest, names } = await openGuest(pageTools);
  t.after(() => guest.close());
  const moves = guest.executeJavaScript(`
    const request = new XMLHttpRequest();
    request.open('GET', '/held', false);
    request.send();
  `);
  // The page hangs until its synchronous request is answered.
  const answer = await held.promise;
  assert.equal(await names(), 'GUEST_UNAVAILABLE');
  answer.end();
  await moves;
  await until('the tools', async () => (await names()) !== 'GUEST_UNAVAILABLE');
  assert.deepEqual(await names(), ['add', 'wait']);
});
