import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { APP, MacHub } from './macHub.ts';

/** Opens a session as the Agents pane does, and keeps what comes: messages, and a video for each track. */
const WATCH = `(async () => {
  const { sessionId, sdp } = await vmrComputerPreview.open();
  const peer = new RTCPeerConnection();
  Object.assign(window, { sessionId, peer, videos: {}, messages: [] });
  peer.ontrack = ({ track, transceiver }) => {
    const video = document.createElement('video');
    Object.assign(video, { muted: true, autoplay: true, srcObject: new MediaStream([track]) });
    document.body.prepend(video);
    videos[transceiver.mid] = video;
  };
  peer.ondatachannel = ({ channel }) => {
    window.channel = channel;
    channel.onmessage = ({ data }) => messages.push(JSON.parse(data));
  };
  await peer.setRemoteDescription({ type: 'offer', sdp });
  await peer.setLocalDescription();
  while (peer.iceGatheringState !== 'complete') await new Promise((done) => setTimeout(done, 5));
  await vmrComputerPreview.answer(sessionId, peer.localDescription.sdp);
  return sdp;
})()`;

/** Which of red, green and blue the first track shows now. */
const COLOUR = `(() => {
  const canvas = new OffscreenCanvas(64, 64).getContext('2d');
  canvas.drawImage(videos.v0, 0, 0);
  const parts = [...canvas.getImageData(32, 32, 1, 1).data].slice(0, 3);
  return parts.findIndex((part) => part > 60);
})()`;

const SNAPSHOT = [{ type: 'COMPUTER_ACTION_TYPE_AX_SNAPSHOT', app: APP }];

interface Message {
  agents: { userInControl?: boolean }[];
  streams: object[];
  screenLocked: boolean;
}

/** An agent that works in an app, and the page that can watch it. */
async function agentAtWork(t: TestContext) {
  const mac = await MacHub.start(t);
  const { hub } = mac;
  const page = await hub.page();
  await hub.until('a subscription', () => mac.calls('subscribe')[0]);
  assert.equal((await mac.ask('first', SNAPSHOT)).ok, true);
  return {
    ...mac,
    mac,
    page,
    latest: (type: string) =>
      hub.evaluate<Message>(page, `messages.findLast(({ t }) => t === '${type}')`),
    /** Waits until the page has seen all colours, from now on. */
    async seesColours(): Promise<void> {
      const seen = new Set<number>();
      await hub.until('all colours', async () => {
        seen.add(await hub.evaluate(page, COLOUR));
        return [0, 1, 2].every((colour) => seen.has(colour));
      });
    },
  };
}

test('a Hub page watches an agent at work, takes over, hands back and stops it', async (t) => {
  const { mac, hub, programs, page, latest, seesColours } = await agentAtWork(t);
  assert.deepEqual(programs.requests('preview_start'), []);
  const offer: string = await hub.evaluate(page, WATCH);
  const addresses = [...offer.matchAll(/^a=candidate:(?:\S+ ){4}(\S+)/gm)].map(([, it]) => it);
  assert.deepEqual([...new Set(addresses)], ['127.0.0.1']);
  await seesColours();
  const { streams } = await latest('streams');
  const stream = { streamId: 'stream-1', mid: 'v0', appId: APP, bundleId: APP };
  assert.deepEqual(streams, [{ ...stream, state: 'live', colorIndex: 6 }]);

  const say = (message: object) =>
    hub.evaluate(page, `channel.send('${JSON.stringify({ v: 1, actorId: 'agent', ...message })}')`);
  const isTakenOver = async () => (await latest('agents')).agents[0]?.userInControl === true;
  await say({ t: 'takeOver' });
  await hub.until('a takeover', isTakenOver);
  assert.equal((await mac.ask('second', SNAPSHOT)).errorCode, 'AGENT_PAUSED');
  await say({ t: 'handBack' });
  await hub.until('a hand-back', async () => !(await isTakenOver()));
  assert.equal((await mac.ask('third', SNAPSHOT)).ok, true);
  await hub.ask('lockScreen', true);
  await hub.until('the locked screen', async () => (await latest('agents')).screenLocked);
  await say({ t: 'stopAll' });
  await hub.until('no streams', async () => (await latest('streams')).streams.length === 0);
  await hub.quit();
});

test('the preview survives the programs that it is made of', async (t) => {
  const { hub, programs, page, seesColours } = await agentAtWork(t);
  await hub.evaluate(page, WATCH);
  await seesColours();
  process.kill(programs.starts(programs.helper)[0]!.pid, 'SIGKILL');
  await hub.until('another helper', () => programs.starts(programs.helper)[1]);
  await seesColours();

  process.kill(programs.starts(programs.sidecar)[0]!.pid, 'SIGKILL');
  const renew = 'vmrComputerPreview.renew(sessionId).catch(({ message }) => message)';
  await hub.until('the end of the session', async () =>
    /unknown session/.test(String(await hub.evaluate(page, renew))),
  );
  await hub.evaluate(page, WATCH);
  await seesColours();
  await hub.quit();
});

test('a session belongs to its page, and ends with it', async (t) => {
  const { hub, programs, page } = await agentAtWork(t);
  await hub.evaluate(page, WATCH);
  const id = await hub.evaluate<string>(page, 'sessionId');
  await hub.ask('chooseMenuItem', 'New Window');
  const other = await hub.page(1);
  const failure = (code: string) =>
    hub.evaluate<string>(other, `${code}.then(() => 'none', ({ message }) => message)`);
  assert.match(await failure(`vmrComputerPreview.renew('${id}')`), /preview: unknown session$/);
  assert.match(await failure(`vmrComputerPreview.answer('${id}', '')`), /unknown session$/);
  assert.equal(await failure(`vmrComputerPreview.close('${id}')`), 'none');
  assert.match(await failure(`vmrComputerPreview.stopAgent('a b')`), /preview: bad actor id$/);
  assert.equal(await hub.evaluate(page, 'vmrComputerPreview.renew(sessionId)'), true);
  // As if the user had gone to another place in the same window.
  await hub.evaluate(page, 'void location.reload()');
  await hub.until('the end of the stream', () => programs.requests('preview_stop')[0]);
  await hub.quit();
});
