import type { Hub } from './hub.ts';

/** Shows a video for each track, and keeps the messages. */
const PEER = `
  const peer = new RTCPeerConnection();
  Object.assign(window, { peer, videos: {}, messages: [] });
  const keep = (channel) => {
    window.channel = channel;
    channel.onmessage = ({ data }) => messages.push(JSON.parse(data));
  };
  peer.ondatachannel = ({ channel }) => keep(channel);
  peer.ontrack = ({ track, transceiver }) => {
    const video = document.createElement('video');
    Object.assign(video, { muted: true, autoplay: true, srcObject: new MediaStream([track]) });
    document.body.prepend(video);
    videos[transceiver.mid] = video;
  };
  const describe = async () => {
    await peer.setLocalDescription();
    while (peer.iceGatheringState !== 'complete') await new Promise((done) => setTimeout(done, 5));
    return peer.localDescription.sdp;
  };`;

/** Connects as the Agents pane does. */
const WATCH = `(async () => {
  const { sessionId, sdp } = await vmrComputerPreview.open();
  ${PEER}
  window.sessionId = sessionId;
  await peer.setRemoteDescription({ type: 'offer', sdp });
  await vmrComputerPreview.answer(sessionId, await describe());
  return sdp;
})()`;

/** Connects as a remote device does. */
const OFFER = `(() => {
  ${PEER}
  for (const _ of [1, 2]) peer.addTransceiver('video', { direction: 'recvonly' });
  keep(peer.createDataChannel('vmr-computer'));
  return describe();
})()`;

/** Which of red, green and blue the first track shows now. */
const COLOUR = `(() => {
  const canvas = new OffscreenCanvas(64, 64).getContext('2d');
  canvas.drawImage(Object.values(videos)[0], 0, 0);
  const parts = [...canvas.getImageData(32, 32, 1, 1).data].slice(0, 3);
  return parts.findIndex((part) => part > 60);
})()`;

interface Message {
  agents: { actor: { id: string }; userInControl?: boolean }[];
  streams: { appId: string; mid: string; state: string }[];
  screenLocked: boolean;
}

/** A page that watches agents at work. */
export class PreviewPage {
  readonly #hub: Hub;
  readonly #id: number;

  constructor(hub: Hub, id: number) {
    this.#hub = hub;
    this.#id = id;
  }

  /** Resolves with the offer that it has answered. */
  watch(): Promise<string> {
    return this.evaluate(WATCH);
  }

  offer(): Promise<string> {
    return this.evaluate(OFFER);
  }

  accept(sdp: string): Promise<void> {
    return this.evaluate(
      `peer.setRemoteDescription(${JSON.stringify({ type: 'answer', sdp })}).then(() => {})`,
    );
  }

  say(message: object): Promise<void> {
    return this.evaluate(`channel.send('${JSON.stringify({ v: 1, ...message })}')`);
  }

  latest(type: string): Promise<Message | undefined> {
    return this.evaluate(`messages.findLast(({ t }) => t === '${type}')`);
  }

  /** Waits until the page has seen all colours, from now on. */
  async seesColours(): Promise<void> {
    const seen = new Set<number>();
    await this.#hub.until('all colours', async () => {
      seen.add(await this.evaluate(COLOUR));
      return [0, 1, 2].every((colour) => seen.has(colour));
    });
  }

  evaluate<Result>(code: string): Promise<Result> {
    return this.#hub.evaluate(this.#id, code);
  }
}
