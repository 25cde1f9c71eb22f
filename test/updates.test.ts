import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { UpdateFeed } from '../standins/updateFeed/updateFeed.ts';
import { Hub } from './hub.ts';

const { arch } = process;
/** The client itself adds the system, and again the processor if it isn't the usual one. */
const CHANNEL = `/latest-${arch}-linux${arch === 'x64' ? '' : `-${arch}`}.yml`;
const onLinux = { skip: process.platform !== 'linux' && 'updates an AppImage' };

test('a Hub finds an update, downloads it and restarts into it', onLinux, async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'hub-update-'));
  const feed = await UpdateFeed.start();
  t.after(() => {
    feed.close();
    rmSync(dir, { recursive: true, force: true, maxRetries: 5 });
  });
  const executable = join(dir, 'Hub.AppImage');
  const started = join(dir, 'started');
  writeFileSync(executable, 'the old version');
  writeFileSync(
    join(dir, 'app-update.yml'),
    JSON.stringify({ provider: 'generic', url: feed.url, updaterCacheDirName: 'updates' }),
  );
  feed.offer('1.0.0', Buffer.from('the old version'));

  const hub = await Hub.start({
    settings: { packaged: true, resourcesPath: dir },
    env: { VMR_DEV_HOST: '1', APPIMAGE: executable, XDG_CACHE_HOME: dir },
  });
  t.after(() => hub.process.kill());
  const page = await hub.page();
  const check = () => hub.evaluate(page, 'electronUpdater.checkForUpdates()');
  await check();
  await hub.until('the answer that all is current', async () =>
    (await hub.ask('boxes')).some(({ message }) => message === 'No updates available'),
  );
  await hub.ask('answerBox', 'OK');

  const update = `#!/bin/sh\necho "$APPIMAGE" > "${started}.part" && mv "${started}.part" "${started}"\n`;
  feed.offer('1.1.0', Buffer.from(update));
  await check();
  const state = await hub.until('the download', async () => {
    const { type, update } = await hub.evaluate<{ type: string; update?: object }>(
      page,
      'electronUpdater.getState()',
    );
    return type === 'ready' && update;
  });
  assert.deepEqual(state, { version: '1.1.0' });
  assert.deepEqual(
    feed.requests.map(({ path, headers }) => [path, headers['x-app-version']]),
    [CHANNEL, CHANNEL, '/Quorvane-1.1.0.AppImage'].map((path) => [path, '1.0.0']),
  );

  // The page may be gone before it has answered.
  await hub.evaluate(page, 'void electronUpdater.quitAndInstall()').catch(() => {});
  // What restarts the application outlives it.
  await assert.rejects(hub.ended(), /Left behind: live child sh -c/);
  await hub.until('the new version', () => existsSync(started));
  assert.equal(readFileSync(executable, 'utf8'), update);
});
