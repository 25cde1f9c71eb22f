/*
 * Checks how a running Hub receives links and how it ends: by shortcut, with its last window,
 * after a crash, or while new requests still come in. The tests under `deep links` share one Hub
 * and one page and rely on their order, since the first takes the stored link and the last closes
 * the window. The later tests each start a Hub of their own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { takeInstanceLock } from '../shell/testing/index.ts';
import { Hub } from './hub.ts';

/**
 * Reading takes the link away: a second read gives null until another link is stored.
 */
const takeStoredLink = 'deepLink.getStoredDeepLink()';

describe('deep links', () => {
  let hub: Hub;
  let page: number;
  // Starts a second process on the same user data, which passes its link to the running Hub and
  // exits. The promise gives its exit code.
  const launch = (link: string) => new Hub({ userData: hub.userData, args: [link] }).ended();
  before(async () => {
    hub = await Hub.start({ args: ['quorvane://first/start?code=secret'] });
    page = await hub.page();
  });
  after(() => hub.quit());

  test('the first page gets the link of the launch, once', async () => {
    assert.equal(await hub.evaluate(page, takeStoredLink), 'quorvane://first/start?code=secret');
    assert.equal(await hub.evaluate(page, takeStoredLink), null);
    // The line break right after `first` shows that the log leaves out the path and the query,
    // which may carry a sign-in code.
    assert.match(hub.output, /Launched with deep link: quorvane:\/\/first\n/);
    assert.ok(!hub.output.includes('secret'));
  });

  test('a page that listens gets the link of a second launch', async () => {
    await hub.evaluate(
      page,
      'window.heard = [], void deepLink.onDeepLink((link) => heard.push(link))',
    );
    assert.equal(await launch('quorvane://open/a'), 0);
    await hub.until('the link', () => hub.evaluate(page, 'heard.includes("quorvane://open/a")'));
    // A link that went to a listener isn't stored as well, or the page would get it twice.
    assert.equal(await hub.evaluate(page, takeStoredLink), null);
  });

  test('without a window, a link opens one, whose page gets it', async () => {
    // Lets the Hub outlive its window, which is closed next.
    await hub.evaluate(page, 'nativeStorage.updateItems({ runInBackground: "true" })');
    const [window] = await hub.ask('windows');
    await hub.ask('act', window?.id ?? 0, 'close');
    // If the old page were still there, the link could go to it instead of a new window.
    await hub.until('the pages to go', async () => (await hub.ask('pages')).length === 0);
    await hub.ask('openUrl', 'quorvane://open/b');
    page = await hub.page();
    assert.equal(await hub.evaluate(page, takeStoredLink), 'quorvane://open/b');
  });
});

test('data that a page stores right before a quit is saved', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'hub-test-'));
  t.after(() => rmSync(userData, { recursive: true, force: true }));
  const hub = await Hub.start({ userData });
  // The page doesn't wait for its fifty writes, so some may be under way when the quit begins. The
  // counter ends at 49, which must be the value on disk.
  const store = 'for (let i = 0; i < 50; i++) void nativeStorage.updateItems({ last: String(i) })';
  await hub.evaluate(await hub.page(), store);
  await hub.quit();
  const { last } = JSON.parse(readFileSync(join(userData, 'app_storage.json'), 'utf8'));
  assert.equal(last, '49');
});

test('the quit shortcut asks first, and "Cancel" keeps the application running', async () => {
  const hub = await Hub.start();
  const question = () => hub.until('the question', async () => (await hub.ask('boxes'))[0]);
  await hub.ask('press', 'CmdOrCtrl+Q');
  const { title, buttons } = await question();
  assert.deepEqual({ title, buttons }, { title: 'Confirm Quit', buttons: ['Cancel', 'Quit'] });
  await hub.ask('answerBox', 'Cancel');
  assert.equal((await hub.ask('windows')).length, 1);

  await hub.ask('press', 'CmdOrCtrl+Shift+N');
  await hub.page(1);
  await hub.ask('press', 'CmdOrCtrl+Q');
  const { window } = await question();
  // The question belongs to one window. Pressing the shortcut in the other one must not open a
  // second question.
  const other = (await hub.ask('windows')).find(({ id }) => id !== window);
  await hub.ask('act', other?.id ?? 0, 'focus');
  await hub.ask('press', 'CmdOrCtrl+Q');
  assert.equal((await hub.ask('boxes')).length, 1);
  // Closing the window that asks withdraws the question without quitting.
  await hub.ask('act', window ?? 0, 'close');
  await hub.until('the question to go', async () => (await hub.ask('boxes')).length === 0);
  await hub.ask('press', 'CmdOrCtrl+Q');
  await question();
  await hub.ask('answerBox', 'Quit');
  assert.equal(await hub.ended(), 0);
});

test('a launch, link or click in the Dock during a quit starts the application again', async () => {
  // A server that ignores SIGTERM draws out the quit, so that the requests below arrive while it
  // lasts.
  const hub = await Hub.start({ server: { ignoreSigterm: true } });
  await hub.ask('quit');
  // On a busy computer, a second process might come too late.
  const argv = ['hub', '.', 'quorvane://open/a', '--other'];
  // The Hub still holds the lock, so this call gets none, and its `argv` reaches the Hub as that
  // of a second launch would.
  const lock = takeInstanceLock(hub.userData, { argv, workingDirectory: '/' }, () => {});
  assert.equal(lock, undefined);
  await hub.ask('openUrl', 'quorvane://open/b');
  await hub.ask('activate');
  assert.deepEqual(await hub.ask('windows'), []);
  assert.equal(await hub.ended(), 0);
  // Past the first two entries, three are expected: `.`, `--other` and one link. Two links in a
  // row don't add up, because the later one replaces the earlier.
  const further = hub.relaunchArgs?.slice(2) ?? [];
  // Either the launch or the link may arrive last.
  assert.match(further.pop() ?? '', /^quorvane:\/\/open\/[ab]$/);
  assert.deepEqual(further, ['.', '--other']);
});

test('if Chromium crashes, the application starts again', async () => {
  const hub = await Hub.start({ args: ['--other'] });
  await hub.ask('crashEngine');
  // `ended` rejects here because of what the crash left behind, but the arguments for the restart
  // are recorded all the same.
  await assert.rejects(hub.ended(), /Left behind: a crash of Chromium/);
  assert.equal(hub.relaunchArgs?.at(-1), '--other');
});

test('closing the last window quits', async () => {
  // The platform is set so that the result doesn't depend on the computer that runs the test. With
  // `darwin`, the Hub stays without a window, as the next test shows.
  const hub = await Hub.start({ settings: { platform: 'linux' } });
  const [window] = await hub.ask('windows');
  await hub.ask('act', window?.id ?? 0, 'close');
  assert.equal(await hub.ended(), 0);
});

test('on macOS a click in the Dock opens a window after the last one was closed', async () => {
  const hub = await Hub.start({ settings: { platform: 'darwin' } });
  await hub.ask('press', 'CmdOrCtrl+W');
  await hub.until('the page to go', async () => (await hub.ask('pages')).length === 0);
  await hub.ask('activate');
  await hub.page();
  await hub.ask('press', 'CmdOrCtrl+Q');
  await hub.until('the question', async () => (await hub.ask('boxes'))[0]);
  await hub.ask('answerBox', 'Quit');
  assert.equal(await hub.ended(), 0);
});
