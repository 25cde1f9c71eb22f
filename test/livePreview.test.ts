/*
 * Follows the live preview of an app that an agent uses: through a takeover, through crashes of
 * the processes behind it, and across Hub pages. `agentAtWork` prepares each test by waiting for
 * the Hub's subscription and letting the agent take one snapshot, so that there is something to
 * watch. The tests then open a session with `watch`, disturb it, and check what the page and the
 * agent still get.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { APP, MacHub } from './macHub.ts';
import { PreviewPage } from './previewPage.ts';

const SNAPSHOT = [{ type: 'COMPUTER_ACTION_TYPE_AX_SNAPSHOT', app: APP }];

/** A Hub with an agent at work in an app, and a page that can watch the agent. */
async function agentAtWork(t: TestContext) {
  const mac = await MacHub.start(t);
  const { hub } = mac;
  const page = await hub.page();
  // The Hub has to be subscribed before the agent's request is sent, since it is the Hub that
  // answers it.
  await hub.until('a subscription', () => mac.calls('subscribe')[0]);
  assert.equal((await mac.ask('first', SNAPSHOT)).ok, true);
  return { ...mac, mac, page, watcher: new PreviewPage(hub, page) };
}

test('a Hub page watches an agent at work, takes over, hands back and stops it', async (t) => {
  const { mac, hub, programs, watcher } = await agentAtWork(t);
  // An agent's work alone starts no preview; that takes a page that watches.
  assert.deepEqual(programs.requests('preview_start'), []);
  const offer = await watcher.watch();
  const addresses = [...offer.matchAll(/^a=candidate:(?:\S+ ){4}(\S+)/gm)].map(([, it]) => it);
  assert.deepEqual([...new Set(addresses)], ['127.0.0.1']);
  await watcher.seesColours();
  const sent = await hub.until('the live stream', async () => {
    const latest = await watcher.latest('streams');
    return latest?.streams[0]?.state === 'live' ? latest : undefined;
  });
  const stream = { streamId: 'stream-1', mid: 'v0', appId: APP, bundleId: APP };
  assert.deepEqual(sent.streams, [{ ...stream, state: 'live', colorIndex: 6 }]);

  const say = (message: object) => watcher.say({ actorId: 'agent', ...message });
  // A missing agent counts as not taken over, so the third request, which must succeed, confirms
  // the hand-back.
  const isTakenOver = async () =>
    (await watcher.latest('agents'))?.agents[0]?.userInControl === true;
  await say({ t: 'takeOver' });
  await hub.until('a takeover', isTakenOver);
  assert.equal((await mac.ask('second', SNAPSHOT)).errorCode, 'AGENT_PAUSED');
  await say({ t: 'handBack' });
  await hub.until('a hand-back', async () => !(await isTakenOver()));
  assert.equal((await mac.ask('third', SNAPSHOT)).ok, true);
  // Stopping has to work behind a locked screen too, so the page must know of the lock before it
  // sends `stopAll`.
  await hub.ask('lockScreen', true);
  await hub.until('the locked screen', async () => (await watcher.latest('agents'))?.screenLocked);
  await say({ t: 'stopAll' });
  await hub.until(
    'no streams',
    async () => (await watcher.latest('streams'))?.streams.length === 0,
  );
  await hub.quit();
});

test('the preview goes on after a crash of the helper and of the sidecar', async (t) => {
  const { hub, programs, page, watcher } = await agentAtWork(t);
  await watcher.watch();
  await watcher.seesColours();
  process.kill(programs.starts(programs.helper)[0]!.pid, 'SIGKILL');
  // The second start is the replacement. The page doesn't call `watch` again, because its session
  // outlives the helper.
  await hub.until('another helper', () => programs.starts(programs.helper)[1]);
  await watcher.seesColours();

  process.kill(programs.starts(programs.sidecar)[0]!.pid, 'SIGKILL');
  // A living session gives `true` and a lost one the error's message, so the loop below ends when
  // the sidecar no longer knows the session. The page then needs a new one.
  const renew = 'vmrComputerPreview.renew(sessionId).catch(({ message }) => message)';
  await hub.until('the end of the session', async () =>
    /unknown session/.test(String(await hub.evaluate(page, renew))),
  );
  await watcher.watch();
  await watcher.seesColours();
  await hub.quit();
});

test("a preview session belongs to its Hub page, and ends with the page's document", async (t) => {
  const { hub, programs, page, watcher } = await agentAtWork(t);
  await watcher.watch();
  const id = await hub.evaluate<string>(page, 'sessionId');
  await hub.ask('chooseMenuItem', 'New Window');
  const other = await hub.page(1);
  const failure = (code: string) =>
    hub.evaluate<string>(other, `${code}.then(() => 'none', ({ message }) => message)`);
  assert.match(await failure(`vmrComputerPreview.renew('${id}')`), /preview: unknown session$/);
  assert.match(await failure(`vmrComputerPreview.answer('${id}', '')`), /unknown session$/);
  // Closing another page's session raises no error but has no effect: the owner can still renew it
  // below.
  assert.equal(await failure(`vmrComputerPreview.close('${id}')`), 'none');
  assert.match(await failure(`vmrComputerPreview.stopAgent('a b')`), /preview: bad actor id$/);
  assert.equal(await hub.evaluate(page, 'vmrComputerPreview.renew(sessionId)'), true);
  // A reload gives the page another document.
  await hub.evaluate(page, 'void location.reload()');
  await hub.until('the end of the stream', () => programs.requests('preview_stop')[0]);
  await hub.quit();
});
