/*
 * Runs jailed scripts in a real Electron shell and checks who may start them, how they end and how
 * many may run at once. The tests share one jail, one pool and two Hub pages, and `lastId` numbers
 * their runs, so their order matters: the pool must still be untouched when the sandbox test
 * begins. `run` and `abort` call the jail as a Hub page's main frame would. What a script says
 * travels through its port into the `said` list of the Hub page, where `pageThatSays` looks for it
 * to find the page that the script runs in.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import {
  app,
  BrowserWindow,
  session,
  type WebContents,
  WebContentsView,
  webContents,
} from 'electron';
import { switches } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import type { ScriptJailOutcome } from './jailOutcome.ts';
import { ScriptJailPool } from './jailPool.ts';
import { SCRIPT_JAIL_PARTITION } from './jailSession.ts';
import { ScriptJail } from './scriptJail.ts';

/** Makes the Hub page record which runs have begun and what their scripts say. */
const LISTEN = `ports = [], said = [];
addEventListener('message', ({ data, ports: [port] }) => {
  if (data.type !== 'vmr-script-jail-port') return;
  ports.push(data.jailId);
  port.onmessage = ({ data: { params } }) => said.push(params);
});
void 0`;
/**
 * Inside a jailed script, `page` is the object that this function returns. `page.say('busy')`
 * becomes a call through the run's port, and `LISTEN` records its parameters in the Hub page.
 */
const FACADE = `({ callRpc }) => ({ say: (text) => callRpc('say', text) })`;
/**
 * The loop never yields, so a run with this script can end only from outside.
 */
const HANGS = 'for (;;);';

/** Many pages that start at once may take a busy machine longer than the application usually waits. */
const pool = new ScriptJailPool({ initializationTimeoutMs: 60_000 });
const jail = new ScriptJail({ pool });
let stop: () => Promise<void>;
let page: WebContents;
let otherPage: WebContents;
let lastId = 0;

async function openHubPage(): Promise<WebContents> {
  const preload = getPageScriptPath('hubBridge');
  const { webContents: contents } = new BrowserWindow({ webPreferences: { preload } });
  await contents.loadURL('data:text/html,<p id=a>Hub');
  await contents.executeJavaScript(LISTEN);
  return contents;
}

before(async () => {
  ({ stop } = await startShell());
  [page, otherPage] = await Promise.all([openHubPage(), openHubPage()]);
});
after(async () => {
  app.emit('quit');
  await stop();
});

/**
 * Takes the next id as soon as it is called, so a test can work out an id beforehand from
 * `lastId`. `further` is spread last and can therefore replace the id, too.
 */
const run = (modelScript: string, further: object = {}, sender = page) => {
  const request = { jailId: `run-${++lastId}`, pageFacadeBundle: FACADE, modelScript, ...further };
  return jail.runScriptInJail(sender, request, sender.mainFrame);
};
const abort = (jailId: string, sender = page) =>
  jail.abortScriptInJail(sender, jailId, sender.mainFrame);

const aborted = (errorMessage: string): ScriptJailOutcome => ({
  ok: false,
  errorCode: 'SCRIPT_ABORTED',
  errorMessage,
});

/** Waits until a script has said this, and gives the jail page that it runs in. */
async function pageThatSays(text: string): Promise<WebContents> {
  await until(text, () => page.executeJavaScript(`said.includes('${text}')`));
  const { idleWarmWebContentsIds: idle } = await jail.waitForScriptJailPoolIdle();
  const others = [page.id, otherPage.id, ...idle];
  // The Hub pages and the idle ones are known, so exactly one page more must exist. With two idle
  // pages that makes five in all, and the one whose id isn't among the others belongs to the run.
  // Call this with a single run under way, or the count is never reached.
  const all = await pagesLeft(others.length + 1);
  const jailPage = all.find(({ id }) => !others.includes(id))!;
  // The shell finds a page's process a moment after the page has loaded.
  await until('the process of the page', () => jailPage.getOSProcessId());
  return jailPage;
}

/** Waits for the number of pages, since those of earlier runs may take a moment to go. */
const pagesLeft = (count: number): Promise<WebContents[]> =>
  until(`${count} pages`, () => {
    const all = webContents.getAllWebContents();
    return all.length === count && all;
  });

test('only the main frame of a Hub page may run jailed scripts', async () => {
  const guest = new WebContentsView().webContents;
  await page.executeJavaScript('void document.body.append(document.createElement("iframe"))');
  const [frame] = page.mainFrame.frames;
  assert.ok(frame);
  const embedded = { isDestroyed: () => false, getType: () => 'webview' } as WebContents;
  const callers: [sender: WebContents | undefined, frame: typeof frame | null, reason: string][] = [
    [undefined, null, 'WebContents is missing or destroyed'],
    [embedded, null, 'expected type "window", got "webview"'],
    [page, frame, 'subframe cannot invoke script jail'],
    [page, null, 'subframe cannot invoke script jail'],
    [guest, guest.mainFrame, 'WebContents is not an active Hub BrowserWindow'],
  ];
  for (const [sender, senderFrame, reason] of callers) {
    const message = `Unauthorized script-jail sender: ${reason}`;
    const caller = [sender as WebContents, senderFrame] as const;
    await assert.rejects(jail.runScriptInJail(caller[0], {}, caller[1]), { message });
    await assert.rejects(jail.warmScriptJail(...caller), { message });
    // Aborting isn't asynchronous, so it throws at once where the other two methods reject.
    assert.throws(() => jail.abortScriptInJail(caller[0], 'a', caller[1]), { message });
  }
  guest.close();
});

test("jailed scripts are refused when Chromium's sandbox is off", async () => {
  switches.set('no-sandbox', '');
  try {
    // The payload is undefined, yet the outcome names the sandbox, since that is checked before
    // the request is looked at.
    assert.deepEqual(await jail.runScriptInJail(page, undefined, page.mainFrame), {
      ok: false,
      errorCode: 'SANDBOX_UNAVAILABLE',
      errorMessage: 'Script jail requires Chromium OS sandboxing (--no-sandbox is active)',
    });
    assert.equal(await jail.warmScriptJail(page, page.mainFrame), false);
    // A refused warm-up returns before it touches the pool. This can be seen only because no
    // earlier test got as far as starting a page.
    assert.equal(jail.getScriptJailPoolSnapshot().poolActivated, false);
  } finally {
    // The switch is shared by the whole process. If it stayed on, the jail would refuse the
    // scripts of the tests that follow.
    switches.delete('no-sandbox');
  }
  assert.equal(await jail.warmScriptJail(page, page.mainFrame), true);
  assert.equal(jail.getScriptJailPoolSnapshot().idleWarmJails, 2);
});

test('a run ends when it exceeds its time or memory, or its page crashes or closes', async () => {
  const timedOut = 'Script execution timed out after 50ms';
  // The request asks for 1 ms but the message names 50 ms, so shorter limits are raised to that.
  assert.deepEqual(await run(HANGS, { timeoutMs: 1 }), {
    ok: false,
    errorCode: 'TIMEOUT',
    errorMessage: timedOut,
  });
  // Both scripts stop growing above the limit. Otherwise they could fill the machine before they are noticed.
  const arrays = `const all = []; while (all.length < 900) all.push(new Array(1e5).fill(Math.random())); ${HANGS}`;
  // At eight bytes a number, 900 arrays of 100,000 numbers come to about 720 MB, well above the
  // limit of 512 MB. The script then hangs, so it can't return before its memory is measured.
  assert.deepEqual(await run(arrays), {
    ok: false,
    errorCode: 'RESOURCE_LIMIT',
    errorMessage: 'Script jail exceeded memory limit (512 MB)',
  });

  // The browser process stores blobs. In its first seconds it refuses more than 500 MB of them.
  const blobs = `const all = [];
  while (all.length < 80) {
    const blob = new Blob([new Uint8Array(2e7)]);
    await blob.slice(0, 1).text().then(() => all.push(blob), () => {});
  }
  ${HANGS}`;
  // Eighty blobs of 20 MB make 1.6 GB. A blob counts only once its first byte could be read, so
  // the loop tries again after a refusal instead of stopping below the limit.
  assert.partialDeepStrictEqual(await run(blobs), { errorCode: 'RESOURCE_LIMIT' });

  // The promise is kept without waiting for it, because the run can't end until the next line has
  // killed its page.
  const crashed = run(`page.say('crash me'); ${HANGS}`);
  process.kill((await pageThatSays('crash me')).getOSProcessId(), 'SIGKILL');
  assert.deepEqual(await crashed, {
    ok: false,
    errorCode: 'JAIL_CRASHED',
    errorMessage: 'Script jail renderer process exited (killed)',
  });
  const closed = run(`page.say('close me'); ${HANGS}`);
  (await pageThatSays('close me')).close();
  assert.deepEqual(await closed, {
    ok: false,
    errorCode: 'JAIL_CRASHED',
    errorMessage: 'Script jail WebContents was destroyed',
  });
  // After four runs that ended badly, an ordinary script must still get a working page.
  assert.deepEqual(await run('return 1'), { ok: true, value: 1 });
});

test('the process of a busy script ends with its run', async (t) => {
  // Must be read before `run` is called, which raises `lastId` itself.
  const id = `run-${lastId + 1}`;
  const busy = run(`page.say('busy'); ${HANGS}`);
  const pid = (await pageThatSays('busy')).getOSProcessId();
  // A stopped process is as busy as can be: it doesn't even notice that its page is closed.
  process.kill(pid, 'SIGSTOP');
  // Without a replacement the mock still calls the real `kill` and merely records it. It is set up
  // after the SIGSTOP above, so its first recorded call is the jail's own.
  const { mock } = t.mock.method(process, 'kill');
  abort(id);
  await busy;
  // Chromium would end the process, too, but only seconds later.
  assert.deepEqual(mock.calls[0]?.arguments, [pid, 'SIGKILL']);
  // The signal is sent without waiting for its effect, so the process may be listed for a moment
  // longer.
  const hasEnded = () => app.getAppMetrics().every((metric) => metric.pid !== pid);
  await until('the end of its process', hasEnded);
});

test('requests of a jailed script are blocked before they reach the main process', async (t) => {
  const { webRequest } = session.fromPartition(SCRIPT_JAIL_PARTITION);
  const { onBeforeRequest } = webRequest;
  const seen: string[] = [];
  type Listener = (details: { url: string }, answer: (response: object) => void) => void;
  // Wraps a listener that is registered from here on: `seen` gets the address first, then the
  // listener answers as usual.
  t.mock.method(webRequest, 'onBeforeRequest', (listener: Listener) =>
    onBeforeRequest.call(webRequest, (details, answer) => {
      seen.push(details.url);
      listener(details, answer);
    }),
  );
  const script = `return import('http://elsewhere.test/').catch(() => 'refused')`;
  assert.deepEqual(await run(script), { ok: true, value: 'refused' });
  // The import has failed although no request was seen, so it was stopped before the main process
  // was asked.
  assert.deepEqual(seen, []);
});

test("a jailed script can't forge an error code of the main process", async () => {
  const fake = 'postMessage({ errorCode: "TIMEOUT", errorMessage: "Not so" })';
  const errorMessage = 'Not so';
  // The forged message comes through but its code doesn't: `TIMEOUT` turns into `RUNTIME_ERROR`.
  assert.deepEqual(await run(fake), { ok: false, errorCode: 'RUNTIME_ERROR', errorMessage });
});

test('each Hub page has its own limits of running and queued scripts', async () => {
  await page.executeJavaScript('ports = []; void 0');
  const first = lastId + 1;
  const idOf = (index: number) => `run-${first + index}`;
  // Each call claims its place before it first waits, so by the end of this line four runs are
  // active and eight are queued. The thirteenth, below, is refused.
  const runs = Array.from({ length: 12 }, () => run(HANGS));
  assert.deepEqual(await run(HANGS), {
    ok: false,
    errorCode: 'RESOURCE_LIMIT',
    errorMessage: 'Too many queued script jails for sender (max 8)',
  });
  const { runningIds, queuedJails } = jail.getScriptJailPoolSnapshot();
  assert.deepEqual([runningIds, queuedJails], [[0, 1, 2, 3].map(idOf), 8]);
  // Ids are unique across Hub pages: this one belongs to a queued run of `page`, and `otherPage`
  // can't use it either.
  const taken = { jailId: idOf(5) };
  assert.deepEqual(await run('', taken, otherPage), {
    ok: false,
    errorCode: 'INVALID_REQUEST',
    errorMessage: `Duplicate active jailId: ${idOf(5)}`,
  });
  // The first page's full queue doesn't hold this run up, since just four of the eight places are
  // taken.
  assert.deepEqual(await run('return 1', {}, otherPage), { ok: true, value: 1 });

  // Another page can't abort the run, its own page can, and a second attempt finds nothing because
  // ending a queued run removes it from the queue at once.
  assert.equal(abort(idOf(4), otherPage), false);
  assert.equal(abort(idOf(4)), true);
  assert.equal(abort(idOf(4)), false);
  assert.deepEqual(await runs[4], aborted('Script aborted by host'));
  assert.equal(abort(idOf(0)), true);
  assert.deepEqual(await runs[0], aborted('Script aborted by host'));
  const portOf = (id: string) => page.executeJavaScript(`ports.includes('${id}')`);
  // Ending run 0 frees a place. Run 4 was next but has been aborted, so run 5 gets it, and run 4
  // never receives a port.
  await until('the next run', () => portOf(idOf(5)));
  assert.equal(await portOf(idOf(4)), false);

  // A jump within the document must leave the runs alone: 1, 2, 3 and 5 go on. The reload below
  // ends them and the queued ones.
  await page.executeJavaScript('void (location.hash = "a")');
  assert.equal(jail.getScriptJailPoolSnapshot().runningJails, 4);
  const reloaded = once(page, 'did-finish-load');
  page.reload();
  const outcomes = await Promise.all(runs);
  for (const index of [1, 2, 3, 5, 6, 7, 8, 9, 10, 11]) {
    assert.deepEqual(outcomes[index], aborted('Requesting sender WebContents navigated'));
  }
  await reloaded;
  const { runningJails, queuedIds, idleWarmJails } = await jail.waitForScriptJailPoolIdle();
  assert.deepEqual([runningJails, queuedIds, idleWarmJails], [0, [], 2]);
  // Two Hub pages and two idle ones are left, so no jail page has outlived its run.
  await pagesLeft(4);
  // A Hub page can outlive many runs, so none of them may leave a listener on it.
  assert.equal(page.listenerCount('did-start-navigation'), 0);
});
