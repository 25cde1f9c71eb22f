/*
 * Runs real pools in a started Electron shell and follows their pages by counting web contents and
 * comparing ids. The tests share one process and one jail session, which is created just once, so
 * the test that watches its creation has to come first. `filled` expects no pages besides the
 * waiting ones, so a test closes its run pages before calling it. After each test the pools are
 * emptied, which keeps their pages out of the next test's count.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, afterEach, before, test } from 'node:test';
import { app, session, webContents } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import { JailSpawnError } from './jailPage.ts';
import { ScriptJailPool } from './jailPool.ts';
import { isScriptJailSession, SCRIPT_JAIL_PARTITION } from './jailSession.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());
afterEach(async () => {
  // An activated pool disposes of itself on this event. Emitting it by hand closes the waiting
  // pages while the application keeps running, and a warm-up still under way then closes its own
  // page.
  app.emit('quit');
  await untilLeft(0);
});

/** Waits for the number of pages, since closed ones may take a moment to go. */
const untilLeft = (count: number) =>
  until(`${count} pages`, () => webContents.getAllWebContents().length === count);

/** A busy machine may take longer to start a page than the application usually waits. */
const patience = { initializationTimeoutMs: 60_000 };

const FOREIGN = { type: 'frame', filePath: getPageScriptPath('humanPrompt') } as const;

const idsOf = ({ idleWarmJails }: ScriptJailPool) => idleWarmJails.map(({ page }) => page.id);

/** Waits until the pool is filled, and gives the ids of its pages. There may be no other pages. */
async function filled(pool: ScriptJailPool): Promise<number[]> {
  // A finished warm-up has either added its page or given up, so from here on the list of waiting
  // pages is settled.
  await until('the new pages', () => pool.inFlightWarmups.size === 0);
  await untilLeft(pool.idleWarmJails.length);
  return idsOf(pool);
}

test("jail pages are kept ready from the first run on, without other components' preload scripts", async () => {
  const pool = new ScriptJailPool(patience);
  pool.schedulePoolRefill();
  assert.deepEqual(await filled(pool), []);
  // The application's hooks for new sessions register scripts like this one before they can know whose session
  // it is.
  app.once('session-created', (created) => {
    assert.equal(isScriptJailSession(created), false);
    created.registerPreloadScript(FOREIGN);
  });
  const cold = await pool.acquireJailForRun();
  const jailSession = session.fromPartition(SCRIPT_JAIL_PARTITION);
  assert.ok(isScriptJailSession(jailSession));
  assert.deepEqual(jailSession.getPreloadScripts(), []);
  pool.closeJailView(cold);
  const warm = await filled(pool);
  assert.equal(warm.length, 2);

  // Waiting pages are taken from the front and replacements join at the back, so the two runs get
  // the warmed pages in order.
  const jails = [await pool.acquireJailForRun(), await pool.acquireJailForRun()];
  assert.deepEqual(
    jails.map(({ page }) => page.id),
    warm,
  );
  for (const jail of jails) pool.closeJailView(jail);
  const stale = await filled(pool);

  jailSession.registerPreloadScript(FOREIGN);
  const fresh = await pool.acquireJailForRun();
  assert.deepEqual(jailSession.getPreloadScripts(), []);
  const { id } = fresh.page;
  pool.closeJailView(fresh);
  const ids = [id, ...(await filled(pool))];
  // Three ids are the run's page and two new waiting ones. The pages that waited while the script
  // was registered are gone.
  assert.deepEqual([ids.length, ids.filter((known) => stale.includes(known))], [3, []]);
});

test('jail pages that load while another preload script is registered are replaced', async () => {
  const pool = new ScriptJailPool(patience);
  await pool.ensurePoolReady();
  pool.schedulePoolRefill();
  // Both pages exist already, as a warm-up creates its page before it first waits for anything.
  const stale = webContents.getAllWebContents().map(({ id }) => id);
  session.fromPartition(SCRIPT_JAIL_PARTITION).registerPreloadScript(FOREIGN);
  // Removing the script raises the pool's epoch. The loading pages carry the old one, so their
  // warm-ups close them and try again.
  await pool.ensurePoolReady();
  const ids = await filled(pool);
  assert.deepEqual([stale.length, ids.length], [2, 2]);
  assert.ok(!ids.some((id) => stale.includes(id)));
});

test('waiting jail pages that crash are replaced, up to a limit', async () => {
  const pool = new ScriptJailPool(patience);
  const fill = async () => {
    await pool.ensurePoolReady();
    pool.schedulePoolRefill();
    return filled(pool);
  };
  await fill();
  // The pool still refills after the third death in a row. The fourth exceeds the limit of 3 and
  // leaves one page, until `fill` resets the count.
  for (const left of [2, 2, 2, 1]) {
    const [oldest] = pool.idleWarmJails;
    assert.ok(oldest);
    const gone = once(oldest.page, 'destroyed');
    oldest.page.forcefullyCrashRenderer();
    await gone;
    assert.equal((await filled(pool)).length, left);
  }
  assert.equal((await fill()).length, 2);
});

test("a run fails if its jail page can't be created", async (t) => {
  const slow = new ScriptJailPool({ initializationTimeoutMs: 0 });
  const late = new JailSpawnError('Script jail initialization timed out after 0ms');
  await assert.rejects(slow.acquireJailForRun(), late);
  assert.deepEqual(await filled(slow), []);

  const jailSession = session.fromPartition(SCRIPT_JAIL_PARTITION);
  // The list never becomes empty, so the check after the removal throws before any page is
  // created.
  t.mock.method(jailSession, 'getPreloadScripts', () => [{ ...FOREIGN, id: 'stays' }]);
  await assert.rejects(new ScriptJailPool().acquireJailForRun(), {
    message: 'Script jail session has unexpected preload scripts registered',
  });
});
