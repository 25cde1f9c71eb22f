import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ServerCommand } from '../standins/languageServer/script.ts';
import { commandServer } from '../standins/languageServer/scriptedServer.ts';
import { UpdateFeed } from '../standins/updateFeed/updateFeed.ts';
import { Hub } from './hub.ts';

/**
 * The path below is `/latest-x64-linux.yml` on x64, but `/latest-arm64-linux-arm64.yml` on arm64.
 */
const { arch } = process;
/** The update client adds the system to the channel's name, and the processor unless that is x64. */
const CHANNEL = `/latest-${arch}-linux${arch === 'x64' ? '' : `-${arch}`}.yml`;
/**
 * On Linux `skip` is false and the tests run; elsewhere it is the text given as the reason for
 * skipping.
 */
const onLinux = { skip: process.platform !== 'linux' && 'updates an AppImage' };

/** Installs version 1.0.0 as an AppImage, with its update feed. Also returns an update for that feed. */
async function install(t: TestContext) {
  const dir = mkdtempSync(join(tmpdir(), 'hub-update-'));
  const feed = await UpdateFeed.start();
  // Registered before the files are written, so that a failure later in the setup still closes the
  // feed and removes the directory.
  t.after(() => {
    feed.close();
    rmSync(dir, { recursive: true, force: true, maxRetries: 5 });
  });
  const executable = join(dir, 'Hub-1.0.0.AppImage');
  const started = join(dir, 'started');
  writeFileSync(executable, 'the old version');
  writeFileSync(
    join(dir, 'app-update.yml'),
    JSON.stringify({ provider: 'generic', url: feed.url, updaterCacheDirName: 'updates' }),
  );
  // At first the feed offers the installed version, so a check finds nothing newer until a test
  // offers 1.1.0.
  feed.offer('1.0.0', Buffer.from('the old version'));
  // The script writes to a `.part` file and then renames it, so `started` is complete as soon as
  // it exists and cannot be read half-written.
  const update = `#!/bin/sh\necho "started $*" > "${started}.part" && mv "${started}.part" "${started}"\n`;
  return {
    feed,
    executable,
    update: Buffer.from(update),
    start(env: Record<string, string> = {}): Hub {
      const hub = new Hub({
        // An automatic check would interfere with those of the test.
        store: { autoCheckForUpdates: 'false' },
        settings: { platform: 'linux', packaged: true, resourcesPath: dir },
        env: { VMR_DEV_HOST: '1', APPIMAGE: executable, XDG_CACHE_HOME: dir, ...env },
      });
      t.after(() => hub.process.kill());
      return hub;
    },
    /** Waits for the Hub to quit and the update to start. Returns the update's command line. */
    async updated(hub: Hub): Promise<string> {
      // The script that starts the new version outlives the application.
      await assert.rejects(hub.ended(), /^Error: Left behind: live child sh -c(?!.*live child)/s);
      await hub.until('the new version', () => existsSync(started));
      // The new content stands at the old path, even though the file name still says 1.0.0.
      assert.equal(readFileSync(executable, 'utf8'), update);
      return readFileSync(started, 'utf8');
    },
  };
}

/** Has the language server call the application. */
function callBridge(
  hub: Hub,
  procedure: Extract<ServerCommand, { do: 'callBridge' }>['procedure'],
): Promise<void> {
  const port = hub.serverEvents().find((each) => each.event === 'port')?.port;
  return commandServer(port ?? 0, { do: 'callBridge', procedure });
}

/**
 * The answer comes as a `bridge` event. Earlier answers are counted before the call, so that an
 * old status is not taken for the new one: with one answer present, this waits for the one at
 * index 1.
 */
async function updateStatus(hub: Hub): Promise<unknown> {
  const answers = () => hub.serverEvents().filter((each) => each.event === 'bridge');
  const { length } = answers();
  await callBridge(hub, 'GetUpdateStatus');
  return hub.until('the update status', () => answers()[length]?.answer);
}

test(
  'the Hub finds an update, tells the page and the server, and restarts into it',
  onLinux,
  async (t) => {
    const { feed, executable, update, start, updated } = await install(t);
    const hub = start();
    const page = await hub.page();
    const check = () => hub.evaluate(page, 'electronUpdater.checkForUpdates()');
    await check();
    await hub.until('the answer that all is current', async () =>
      (await hub.ask('boxes')).some(({ message }) => message === 'No updates available'),
    );
    await hub.ask('answerBox', 'OK');
    const current = { currentVersion: '1.0.0', latestVersion: '1.0.0' };
    assert.deepEqual(await updateStatus(hub), { status: current });

    feed.offer('1.1.0', update);
    await check();
    // The question answers `false` until the state is `ready`, and then the `update` object, which
    // `until` returns.
    const state = await hub.until('the download', async () => {
      const { type, update } = await hub.evaluate<{ type: string; update?: object }>(
        page,
        'electronUpdater.getState()',
      );
      return type === 'ready' && update;
    });
    assert.deepEqual(state, { version: '1.1.0' });
    assert.deepEqual(await updateStatus(hub), {
      status: { ...current, latestVersion: '1.1.0', updateAvailable: true },
    });
    // Two checks read the channel twice and one request fetches the AppImage. A second download
    // would make the list longer and fail here.
    assert.deepEqual(
      feed.requests.map(({ path, headers }) => [path, headers['x-app-version']]),
      [CHANNEL, CHANNEL, '/Quorvane-1.1.0.AppImage'].map((path) => [path, '1.0.0']),
    );

    // A directory at this path makes the installation fail. The Hub must report that and stay able
    // to install the same download once the path is free.
    const obstacle = `${executable}.${hub.process.pid}.new`;
    mkdirSync(obstacle);
    await callBridge(hub, 'ApplyUpdate');
    await hub.until('the failure', async () =>
      (await hub.ask('boxes')).some(
        ({ message }) => message === 'The update could not be installed',
      ),
    );
    await hub.ask('answerBox', 'OK');
    // `rmdirSync` removes an empty directory and throws on any other, so this also shows that the
    // failed attempt left nothing inside.
    rmdirSync(obstacle);

    // Two requests at the same time must start one update, which may end the server before the second has come.
    await Promise.allSettled([callBridge(hub, 'ApplyUpdate'), callBridge(hub, 'ApplyUpdate')]);
    // Nothing follows the space because the new version is started without arguments.
    assert.equal(await updated(hub), 'started \n');
  },
);

test('a headless Hub restarts into an update as soon as it is downloaded', onLinux, async (t) => {
  const { feed, update, start, updated } = await install(t);
  feed.offer('1.1.0', update);
  const hub = start({ ELECTRON_OZONE_PLATFORM_HINT: 'headless' });
  await hub.until('the start', () => /Local: +https/.test(hub.output));
  // The test asks for no check or download itself; after this one call the update is expected to
  // start.
  await callBridge(hub, 'ApplyUpdate');
  // The new version must get these switches on its command line, so that it comes up headless like
  // the old one.
  const switches = '--ozone-platform=headless --headless --disable-gpu --no-sandbox';
  assert.equal(await updated(hub), `started ${switches}\n`);
});

test('an ordinary quit replaces the old version by a downloaded one', onLinux, async (t) => {
  const { feed, executable, update, start } = await install(t);
  feed.offer('1.1.0', update);
  // `ARGV0` is set here so that its absence in the server's environment below proves that the Hub
  // removed it.
  const hub = start({ ARGV0: executable });
  const page = await hub.page();
  const server = hub.serverEvents().find((each) => each.event === 'start');
  assert.equal(server?.env.APPIMAGE, executable);
  assert.equal(server.env.ARGV0, undefined, 'zsh would give it to all programs as their name');
  await hub.evaluate(page, 'electronUpdater.checkForUpdates()');
  const isReady = "electronUpdater.getState().then(({ type }) => type === 'ready')";
  await hub.until('the download', () => hub.evaluate(page, isReady));
  // No `ApplyUpdate` came before, so the replacement must happen during the quit itself.
  await hub.quit();
  assert.equal(readFileSync(executable, 'utf8'), update.toString());
  // The mask drops the file type bits. The old file was written without a mode and so was not
  // executable; these permissions must come from the installation.
  assert.equal(statSync(executable).mode & 0o777, 0o755);
});
