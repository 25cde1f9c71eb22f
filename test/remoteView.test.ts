/*
 * Follows one remote view of a Mac's agents from the first offer to its end. A Hub page plays the
 * screen of the device, ViewerDevice makes the proofs, and ask carries both to the Hub as requests
 * of a viewer. The steps build on each other: the approval of the first offer lets the second pass
 * without a question, the second offer is then sent again as a replay, and stopAll comes last
 * because the final checks look at what it has stopped.
 */
import assert from 'node:assert/strict';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { APP, MacHub, OTHER_APP } from './macHub.ts';
import { PreviewPage } from './previewPage.ts';
import { ViewerDevice } from './viewerDevice.ts';

const ROOT = 'root-agent';

test('a device watches the agents of one conversation, once the user has agreed', async (t) => {
  const mac = await MacHub.start(t, { isPackaged: false, env: { VMR_DESKTOP_REMOTE_VIEW: '1' } });
  const { hub, programs } = mac;
  const viewer = new PreviewPage(hub, await hub.page());
  const subscription = (type: string) =>
    hub.until(`a subscription for ${type}`, () =>
      mac.calls('subscribe').find(({ message }) => message.actuatorType === type),
    );
  await subscription('computer');
  const { desktopLabel, maxSessions } = (await subscription('computer_viewer')).message.hello;
  assert.deepEqual([desktopLabel, maxSessions], ['Quorvane', 4]);
  // Lets an agent take one snapshot of an app, which makes it an agent at work. Of the two that do
  // so here, the device may see just the one named agent.
  const look = (request: string, agent: string, app: string) =>
    mac.ask(request, [{ type: 'COMPUTER_ACTION_TYPE_AX_SNAPSHOT', app }], agent);
  await look('first', 'agent', APP);
  await look('second', 'other', OTHER_APP);

  const device = new ViewerDevice();
  const ask = async (requestId: string, sessionId: string, fields: object) => {
    const request = { sessionId: sessionId.repeat(16), ...fields };
    return (await mac.request(requestId, 'computer_viewer', 'ComputerViewer', request)).payload;
  };
  const sdp = await viewer.offer();
  // A function, so that each offer gets a proof of its own and a new expiry, one minute ahead.
  const offer = () => ({
    sdp,
    rootConversationId: ROOT,
    expiresUnixMs: String(Date.now() + 60_000),
    device: device.proof(sdp, ROOT),
  });
  // Not awaited yet: the answer comes after the user has replied to the prompt, which the test
  // does further down.
  const answer = ask('offer', 'a', { offer: offer() });
  const prompt = await hub.until('a question', () => programs.requests('pairing_prompt')[0]);
  assert.equal(prompt.device_label, 'A phone');
  // Before the user agrees, the sidecar must not even have been started.
  assert.equal(programs.starts(programs.sidecar).length, 0);
  programs.answerPrompt({ allowed: true });
  const { answerSdp } = await answer;
  // The answer must not reveal an IPv4 address of the Mac in a host candidate.
  assert.doesNotMatch(answerSdp, /^a=candidate:.* \d+\.\d+\.\d+\.\d+ \d+ typ host/m);
  await viewer.accept(answerSdp);
  await viewer.seesColours();
  // Messages may take longer than the video, and the first list of streams may be empty.
  const apps = await hub.until('the streams', async () => {
    const streams = (await viewer.latest('streams'))?.streams ?? [];
    return streams.length > 0 && streams.map(({ appId }) => appId);
  });
  const { agents } = await hub.until('the agents', () => viewer.latest('agents'));
  assert.deepEqual([apps, agents.map(({ actor }) => actor.id)], [[APP], ['agent']]);
  assert.deepEqual(
    programs.requests('preview_start').map(({ app }) => app),
    [APP],
  );

  const file = join(hub.userData, 'desktop_view_pairings.json');
  // The mask drops the file type bits from the mode; 0o600 lets the owner alone read and write the
  // pairings.
  assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.equal(JSON.parse(readFileSync(file, 'utf8')).devices[0].deviceId, prompt.device_id);
  // This offer has no addresses, so that the second view doesn't disturb the page's connection.
  const used = { ...offer(), sdp: sdp.replace(/^a=candidate:.*\r\n/gm, '') };
  const again = await ask('again', 'b', { offer: used });
  assert.deepEqual(again.streams, [{ streamId: 'stream-1', bundleId: APP, windowId: 5 }]);
  await ask('close', 'b', { close: {} });
  // The same object is sent again, so its proof has been used before. Closing the session in
  // between doesn't make the proof valid again.
  assert.equal((await ask('replay', 'b', { offer: used })).error, 'replayed device proof');
  assert.equal(programs.requests('pairing_prompt').length, 1);

  // This agent isn't part of the view, so neither message may touch it; its third look below must
  // still succeed.
  for (const t of ['takeOver', 'stopAgent']) await viewer.say({ t, actorId: 'other' });
  await viewer.say({ t: 'takeOver', actorId: 'agent' });
  await viewer.say({ t: 'stopAll' });
  // The end of the connection may not reach the page, which then notices the silence.
  const hasEnded = 'channel.readyState === "closed" || peer.connectionState !== "connected"';
  await hub.until('the end of the view', () => viewer.evaluate(hasEnded));
  assert.equal((await look('third', 'other', OTHER_APP)).ok, true);
  assert.equal((await look('fourth', 'agent', APP)).errorCode, 'AGENT_STOPPED');
  assert.equal((await ask('late', 'c', { offer: offer() })).errorCode, 'NO_STREAMS');
  await hub.quit();
});
