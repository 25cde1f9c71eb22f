/*
 * Drives `AutoUpdater` with a scripted client and checks what reaches its surroundings. `setUp`
 * connects them with fakes of the display, the language server and the application, which write to
 * the same `log` as the client, so that one list shows the order of steps across them. `take`
 * empties that list, so a check sees just what has happened since the one before. The updater
 * listens to the client only once it has loaded it, so a test has to cause a check or an
 * installation before it emits events itself.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mock, type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import {
  AutoUpdater,
  type AutoUpdaterOptions,
  CHECK_INTERVAL_MS,
  INITIAL_CHECK_DELAY_MS,
} from './autoUpdater.ts';
import type { UpdateClient } from './updateClient.ts';

mock.method(console, 'log', () => {});
mock.method(console, 'error', () => {});

/** An update client that finds the version `latest`, and starts its installer unless the test says otherwise. */
class ScriptedClient extends EventEmitter {
  /**
   * The same version as the fake application's, which makes "no update" the default.
   */
  latest = '1.0.0';
  checks = 0;
  /**
   * On Linux, a path that isn't a system package would make the updater replace the executable and
   * never reach `quitAndInstall` below.
   */
  installerPath: string | null = null;
  installerStarts = true;
  quitAndInstallCalled = false;
  log: string[];

  constructor(log: string[]) {
    super();
    this.log = log;
  }

  async checkForUpdates() {
    this.checks++;
    this.emit('checking-for-update');
    // Keeps the check open for a turn, in which a test can make a second request.
    await turn();
    const found = this.latest === '1.0.0' ? 'update-not-available' : 'update-available';
    this.emit(found, { version: this.latest });
    // Makes the updater end a manual check a second time. That shows no second box, as the event
    // before has already cleared the mark.
    return null;
  }

  quitAndInstall(isSilent: boolean) {
    this.log.push(`install${isSilent ? ' silently' : ''}`);
    // The updater reads this right after the call. On Windows, `false` makes it restart the
    // language server.
    this.quitAndInstallCalled = this.installerStarts;
  }
}

function setUp(options: Partial<AutoUpdaterOptions> & { packaged?: boolean; auto?: boolean } = {}) {
  const { packaged = true, auto = true, ...rest } = options;
  const log: string[] = [];
  const client = new ScriptedClient(log);
  const settings = new EventEmitter();
  const updater = new AutoUpdater({
    app: {
      isPackaged: packaged,
      getVersion: () => '1.0.0',
      getAppPath: () => '',
      quit: () => log.push('quit'),
    },
    executable: '/nowhere/Hub.AppImage',
    headless: false,
    platform: 'linux',
    settingsService: {
      getSetting: async () => auto,
      onSettingChanged(key, listener) {
        settings.on(key, listener);
        return { dispose() {} };
      },
    },
    display: {
      pushState: ({ type, update }) => log.push(update ? `${type} ${update.version}` : type),
      // A step is "off" if `updateActions` has no entry for its label, so that a click would do
      // nothing.
      showMenuStep: (step, enabled) => log.push(`[${step}]${enabled ? '' : ' off'}`),
      sayUpToDate: () => log.push('box'),
      sayNotInstalled: () => log.push('failure box'),
    },
    languageServer: {
      stop: async () => void log.push('server stopped'),
      restart: async () => void log.push('server restarted'),
    },
    loadClient: async () => client as unknown as UpdateClient,
    ...rest,
  });
  const take = () => log.splice(0);
  return { updater, client, settings, take };
}

test('pages, the menu and the language server see each step of an update', async () => {
  const { updater, client, take } = setUp();
  client.latest = '1.1.0';
  const status = (latestVersion: string) => ({
    currentVersion: '1.0.0',
    latestVersion,
    updateAvailable: latestVersion !== '1.0.0',
  });
  assert.deepEqual(updater.getHostUpdateStatus(), status('1.0.0'));

  // The last state is idle here, which leads to the default case of `applyHostUpdate`.
  assert.equal(updater.applyHostUpdate(), true, 'nothing is known yet: this starts a check');
  await turn();
  assert.equal(updater.applyHostUpdate(), true);
  await turn();
  assert.equal(client.checks, 1, 'a second check would race the first');
  assert.deepEqual(take(), [
    'checking for updates',
    '[Checking for Updates...] off',
    'available for download 1.1.0',
    '[Downloading Update...] off',
  ]);
  assert.deepEqual(updater.getHostUpdateStatus(), status('1.1.0'));

  // Progress is shown without a version, so the status names the current one again until the
  // download is complete.
  client.emit('download-progress', { percent: 50 });
  assert.deepEqual(updater.getHostUpdateStatus(), status('1.0.0'));
  assert.equal(updater.applyHostUpdate(), true);
  client.emit('update-downloaded', { version: '1.1.0', downloadedFile: '/update' });
  assert.deepEqual(updater.getHostUpdateStatus(), status('1.1.0'));
  assert.deepEqual(take(), [
    'downloading',
    '[Downloading Update...] off',
    'ready 1.1.0',
    '[Restart to Update]',
  ]);

  // Without a version the status reports no update, but `applyHostUpdate` goes by the type alone
  // and still installs.
  updater.broadcastState({ type: 'ready' });
  assert.deepEqual(updater.getHostUpdateStatus(), status('1.0.0'));
  assert.equal(updater.applyHostUpdate(), true);
  await turn();
  assert.deepEqual(take(), ['ready', 'install']);

  client.emit('error', new Error('no network'));
  assert.deepEqual(take(), ['idle', '[Check for Updates]']);
});

test('"No updates available" shows only for a check by the user, and never in a headless run', async () => {
  const upToDate = [
    'checking for updates',
    '[Checking for Updates...] off',
    'idle',
    '[Check for Updates]',
  ];
  const { updater, client, take } = setUp();
  updater.updateActions['Check for Updates']?.();
  await turn();
  await turn();
  assert.deepEqual(take(), [...upToDate, 'box']);
  await updater.checkForUpdates();
  assert.deepEqual(take(), upToDate);

  // The second call clears the mark before the first has its result, so neither result opens the
  // box.
  void updater.checkForUpdates(true);
  await updater.checkForUpdates(false);
  assert.ok(!take().includes('box'), 'a later check by the timer takes the mark away');

  client.checkForUpdates = async () => null;
  await updater.checkForUpdates(true);
  assert.deepEqual(take(), ['box'], 'without a feed the client tells of nothing');

  const headless = setUp({ headless: true });
  await headless.updater.checkForUpdates(true);
  assert.deepEqual(headless.take(), upToDate);
});

test('an unpackaged build never installs', async () => {
  const { updater, client, take } = setUp({ packaged: false });
  await updater.checkForUpdates();
  // Brings the state to ready, so that the refusal below comes from the unpackaged build and not
  // from a lack of updates.
  client.emit('update-downloaded', { version: '1.1.0', downloadedFile: '/update' });
  take();
  assert.equal(updater.applyHostUpdate(), false);
  await updater.quitAndInstall();
  assert.deepEqual(take(), []);
});

test('on Windows the language server stops for an installation, and starts again if that fails', async () => {
  const { updater, client, take } = setUp({ platform: 'win32' });
  client.installerPath = 'C:\\update.exe';
  client.installerStarts = false;
  await updater.quitAndInstall();
  // The failed start also clears `#installingUpdate`, without which the next attempt would be
  // ignored.
  assert.deepEqual(take(), ['server stopped', 'install', 'server restarted']);

  client.installerStarts = true;
  // Both calls wait for the client. The first then sets `#installingUpdate`, at which the second
  // returns. As the installer has started, the flag stays set and stops the third call too.
  await Promise.all([updater.quitAndInstall(true), updater.quitAndInstall(true)]);
  await updater.quitAndInstall();
  assert.deepEqual(take(), ['server stopped', 'install silently']);
});

for (const [platform, downloadedFile] of [
  ['darwin', '/update.zip'],
  ['linux', '/update.deb'],
] as const) {
  test(`a headless run installs ${downloadedFile} as soon as it is downloaded`, async (t) => {
    const { updater, client, take } = setUp({ platform, headless: true });
    await updater.checkForUpdates();
    take();
    client.installerPath = downloadedFile;
    client.emit('update-downloaded', { version: '1.1.0', downloadedFile });
    await turn();
    assert.deepEqual(take(), ['install silently']);

    // The first download has left its version in this variable. If it stayed, the next platform's
    // case, which has the same version, would install nothing.
    t.after(() => delete process.env.VMR_TRIED_UPDATE);
    client.emit('update-downloaded', { version: '1.1.0', downloadedFile });
    await turn();
    assert.deepEqual(take(), [], 'the start that it has caused still runs the old version');
  });
}

/**
 * Has to be called before `initAutoUpdater`, whose timers would otherwise be real ones. `turn`
 * rests on `setImmediate`, which isn't mocked, so the promises that a tick sets off can still
 * settle.
 */
const startClock = (t: TestContext) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  return async (ms: number) => {
    t.mock.timers.tick(ms);
    for (let i = 0; i < 5; i++) await turn();
  };
};

test('checks begin ten seconds after the start, then come hourly', async (t) => {
  const pass = startClock(t);
  const { updater, client, settings } = setUp();
  // Has no effect before `initAutoUpdater`. Otherwise a check would already be counted before the
  // ten seconds are over.
  updater.setAutoUpdateChecking(true);
  updater.initAutoUpdater();
  await pass(INITIAL_CHECK_DELAY_MS - 1);
  assert.equal(client.checks, 0);
  await pass(1);
  assert.equal(client.checks, 1);
  // The interval starts with the first check, so two more hours bring two more: 1 + 2 = 3.
  await pass(CHECK_INTERVAL_MS * 2);
  assert.equal(client.checks, 3);
  settings.emit('autoCheckForUpdates', false);
  await pass(CHECK_INTERVAL_MS);
  assert.equal(client.checks, 3);
});

test('no check runs until the user turns the setting on', async (t) => {
  const pass = startClock(t);
  const { updater, client, settings } = setUp({ auto: false });
  updater.initAutoUpdater();
  await pass(CHECK_INTERVAL_MS);
  assert.equal(client.checks, 0);
  settings.emit('autoCheckForUpdates', true);
  // The repeated event finds a timer running and changes nothing. One check at once and one after
  // the hour make 2, where a second timer would bring more.
  settings.emit('autoCheckForUpdates', true);
  await pass(CHECK_INTERVAL_MS);
  assert.equal(client.checks, 2);
});
