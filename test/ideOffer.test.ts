/*
 * Runs a Hub on a temporary home folder that holds older settings, and checks the window that asks
 * a question before the normal start. Both tests create the folder with `oldHome`, start a Hub on
 * it and let `wizard` wait until the page can take input. The first then clicks the page's button
 * and starts a second Hub on the same folder, while the other closes the window instead.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { Hub } from './hub.ts';

/** Creates a home folder with data of the older product. */
function oldHome(t: TestContext): string {
  const home = mkdtempSync(join(tmpdir(), 'hub-offer-'));
  // Removal is retried on errors such as EBUSY or ENOTEMPTY, which occur while a process still
  // uses the folder.
  t.after(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  mkdirSync(join(home, '.ostrel', 'velmora'), { recursive: true });
  writeFileSync(join(home, '.ostrel', 'velmora', 'settings.json'), '{"theme":"old"}');
  return home;
}

/** Waits for the wizard's question. Returns the ids of its window and page. */
async function wizard(hub: Hub) {
  const window = await hub.until('the wizard', async () => {
    const windows = await hub.ask('windows');
    return windows.find(({ title, visible }) => visible && title === 'Welcome to Quorvane');
  });
  const [page] = await hub.ask('pages');
  await hub.until('the question', () =>
    hub.evaluate(page?.id ?? 0, 'document.body.innerText.includes("Explore Quorvane")'),
  );
  // Chromium passes on no clicks before the page has painted.
  const painted = `new Promise((done) =>
    requestAnimationFrame(() => requestAnimationFrame(() => done())))`;
  await hub.evaluate(page?.id ?? 0, painted);
  return { window: window.id, page: page?.id ?? 0 };
}

test('the IDE is offered once, before anything else starts', async (t) => {
  const userData = oldHome(t);
  const hub = new Hub({ userData });
  t.after(() => hub.process.kill());
  const { window, page } = await wizard(hub);
  // Both copies exist while the question is still open, so they don't depend on the answer.
  for (const folder of ['velmora-ide', 'velmora-backup']) {
    const copy = join(userData, '.ostrel', folder, 'settings.json');
    assert.equal(readFileSync(copy, 'utf8'), '{"theme":"old"}');
  }
  // This link comes too early for any Hub page. It must not start the server, and must still be
  // there for the first page below.
  await hub.ask('openUrl', 'quorvane://early');
  assert.ok(!hub.serverEvents().some(({ event }) => event === 'start'));

  // Gives a point inside the button: with its corner at (100, 200), the click goes to (120, 210).
  const [x, y] = await hub.evaluate<[number, number]>(
    page,
    `(({ x, y }) => [x + 20, y + 10])(document.querySelector('button').getBoundingClientRect())`,
  );
  // The click closes the page, so the call fails.
  await hub.ask('click', window, x, y).catch(() => {});
  const hubPage = await hub.page();
  assert.equal(await hub.evaluate(hubPage, 'deepLink.getStoredDeepLink()'), 'quorvane://early');
  assert.match(hub.output, /Background download requested/);
  assert.equal((await hub.ask('windows')).length, 1);
  await hub.quit();

  // With the copy gone, a second run that copied the data again would bring the folder back.
  rmSync(join(userData, '.ostrel', 'velmora-ide'), { recursive: true });
  const second = await Hub.start({ userData });
  assert.match(second.output, /\[IDE Wizard\] Already shown, skipping\./);
  await second.quit();
  assert.equal(existsSync(join(userData, '.ostrel', 'velmora-ide')), false);
});

test('if the user closes the wizard, nothing is downloaded and the Hub starts', async (t) => {
  const hub = new Hub({ userData: oldHome(t) });
  t.after(() => hub.process.kill());
  const { window } = await wizard(hub);
  await hub.ask('act', window, 'close');
  await hub.page();
  assert.doesNotMatch(hub.output, /Background download/);
  await hub.quit();
});
