import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ON_LINUX } from './remoteHome.ts';
import { SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

test('ssh asks its user over the window that connects', ON_LINUX, async () => {
  await using host = await SshHost.start({ passphrase: 'open sesame' });
  writeFileSync(host.path('known_hosts'), '');
  const hub = await SshHub.start();
  const question = async () => {
    const box = await hub.until('the question', async () => (await hub.ask('boxes'))[0]);
    // An answer that comes at once can't be meant for it.
    await sleep(600);
    return box;
  };

  const refused = hub.connect(host);
  assert.equal((await question()).message, 'Trust box?');
  await hub.ask('answerBox', 'No');
  assert.equal((await refused).result.code, 'HOSTKEY_REJECTED');

  const connected = hub.connect(host);
  await question();
  await hub.ask('answerBox', 'Yes');
  await hub.until('the prompt', async () =>
    (await hub.ask('windows')).find(({ title, focused }) => title === 'SSH: box' && focused),
  );
  await sleep(1000);
  await hub.ask('type', 'open sesame');
  await hub.ask('press', 'Enter');
  const { result, said } = await connected;
  assert.deepEqual([result, said.includes('Waiting for your answer…')], [{ ok: true }, true]);
  await hub.hostWindow(host);
  assert.doesNotMatch(hub.output, /sesame/);

  // A prompt that is open when the application quits goes before the window below it.
  hub.signalSsh('SIGKILL');
  await hub.ownPage('Disconnected from box');
  const page = await hub.ownPage('SSH authentication failed');
  await hub.press((await hub.windowOf(host)) ?? 0, page, 'Reconnect');
  await hub.until('the prompt', async () =>
    (await hub.ask('windows')).some(({ title }) => title === 'SSH: box'),
  );
  await hub.quit();
});
