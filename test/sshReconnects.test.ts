import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ON_LINUX } from './remoteHome.ts';
import { SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

const starts = (host: SshHost) =>
  host.home.events().filter(({ event }) => event === 'start').length;
const tokens = (host: SshHost) =>
  host.home.events().filter((each) => each.event === 'request' && each.url === '/auth/trade')
    .length;

test("a window reconnects by itself while its host's server runs", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const hub = await SshHub.start();
  await hub.connect(host);
  const { page: crashing } = await hub.hostWindow(host);
  await hub.ask('crash', crashing);
  await hub.until('a new sign-in', () => tokens(host) === 2);
  await hub.hostWindow(host);

  let answer = host.holdConnections();
  hub.signalSsh('SIGKILL');
  await hub.ownPage('Reconnecting to box');
  answer();
  await hub.hostWindow(host);
  assert.deepEqual([starts(host), tokens(host)], [1, 3]);

  // A connection that was lost while the computer slept still looks alive.
  answer = host.holdConnections();
  hub.signalSsh('SIGSTOP');
  await hub.ask('wakeUp');
  await hub.ownPage('Reconnecting to box');
  answer();
  // ssh itself would need 45 s to notice.
  assert.match(hub.output, /Lost connection to box: box didn't answer after this computer woke up/);
  await hub.hostWindow(host);
  assert.deepEqual([starts(host), tokens(host)], [1, 4]);

  // Links that the host's page opens don't count towards the limit for the application's own buttons.
  const { page: busy } = await hub.hostWindow(host);
  await hub.evaluate(busy, 'for (let i = 0; i < 20; i++) open("https://docs.example/")');
  assert.ok((await hub.ask('opened')).length <= 10);

  // The server may have been stopped on purpose, so the user has to reconnect.
  host.killServer();
  const page = await hub.ownPage('Disconnected from box');
  const text = await hub.evaluate<string>(page, 'document.body.innerText');
  assert.match(text, /\nIts agents on box stopped with it\.\n/);
  await hub.press((await hub.windowOf(host)) ?? 0, page, 'Reconnect');
  await hub.hostWindow(host);
  assert.equal(starts(host), 2);
  await hub.quit();
});
