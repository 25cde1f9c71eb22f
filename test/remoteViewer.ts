import {
  create,
  fromJson,
  type JsonObject,
  type MessageInitShape,
  toJson,
} from '@bufbuild/protobuf';
import {
  type BrowserViewerRequest,
  BrowserViewerRequestSchema,
  type BrowserViewerResult,
  BrowserViewerResultSchema,
} from '../src/actuator/proto/gen/browser_viewer_pb.js';
import { commandServer } from '../standins/languageServer/scriptedServer.ts';
import type { Hub } from './hub.ts';

type Operation = NonNullable<BrowserViewerRequest['op']['case']>;
type Init = NonNullable<MessageInitShape<typeof BrowserViewerRequestSchema>['op']>;
/**
 * Picks the fields that belong to an operation, so that ask('offer', …) accepts a tabId and an
 * sdp, but not the fields of another operation.
 */
type ValueOf<Case extends Operation> = Extract<Init, { case: Case }>['value'];

/** A remote viewer, whose requests go through the language server. */
export class RemoteViewer {
  /**
   * Counted for all viewers together, as their answers lie in one list of events. With a count for
   * each viewer, a second one would begin at viewer-1 again and find the answer to the first.
   */
  static #requests = 0;
  readonly #hub: Hub;
  readonly #sessionId: string;
  readonly #rootConversationId: string;

  constructor(hub: Hub, sessionId: string, rootConversationId = 'root') {
    this.#hub = hub;
    this.#sessionId = sessionId;
    this.#rootConversationId = rootConversationId;
  }

  /** Whether the application is registered for viewers' requests. */
  static isServed(hub: Hub): boolean {
    // Answers are passed over, since they don't change the registration. After subscribe and
    // fulfill the result is true; after any other later call, or with no call at all, it is false.
    const last = callsOf(hub)
      .filter(({ message }) => message.actuatorType === 'browser_viewer')
      .findLast(({ call }) => call !== 'fulfill');
    return last?.call === 'subscribe';
  }

  /**
   * Waits until the Hub serves viewers, so a test may call this right after something that
   * interrupts the service. A refusal by the Hub doesn't throw: it arrives in the error fields of
   * the result.
   */
  async ask<Case extends Operation>(
    operation: Case,
    value: ValueOf<Case>,
  ): Promise<{ result: BrowserViewerResult; frame?: Buffer }> {
    const hub = this.#hub;
    await hub.until('a stream for viewers', () => RemoteViewer.isServed(hub));
    const requestId = `viewer-${++RemoteViewer.#requests}`;
    const request = create(BrowserViewerRequestSchema, {
      sessionId: this.#sessionId,
      op: { case: operation, value } as Init,
    });
    const type = `type.googleapis.com/${BrowserViewerRequestSchema.typeName}`;
    const fields = toJson(BrowserViewerRequestSchema, request) as JsonObject;
    const payload = { '@type': type, ...fields };
    const port = hub.serverEvents().findLast((event) => event.event === 'port')?.port ?? 0;
    await commandServer(port, {
      do: 'actuate',
      actuatorType: 'browser_viewer',
      request: { requestId, rootConversationId: this.#rootConversationId, payload },
    });
    const { message } = await hub.until(`an answer to ${operation}`, () =>
      callsOf(hub).find((each) => each.call === 'fulfill' && each.message.requestId === requestId),
    );
    // The JSON form of a protobuf Any carries its type beside the fields. It has to go, because
    // fromJson rejects fields that the schema doesn't know.
    const { '@type': _type, ...result } = message.payload;
    const [frame] = message.blobs ?? [];
    return {
      result: fromJson(BrowserViewerResultSchema, result),
      frame: frame && Buffer.from(frame.data, 'base64'),
    };
  }
}

/** A page with which a viewer watches a tab live. */
export const VIEWER_PAGE = `<script>
  const peer = new RTCPeerConnection();
  const channel = peer.createDataChannel('vmr-browser');
  const heard = [];
  channel.onmessage = ({ data }) => heard.push(JSON.parse(data));
  const video = new Promise((resolve) => { peer.ontrack = ({ track }) => resolve(track); });

  async function offer() {
    peer.addTransceiver('video', { direction: 'recvonly' });
    await peer.setLocalDescription();
    while (peer.iceGatheringState !== 'complete') await new Promise((done) => setTimeout(done, 5));
    return peer.localDescription.sdp;
  }

  /** Whether the next frame of the video has roughly the colour. False if none comes. */
  async function shows(colour) {
    const track = (await video).clone();
    const pictures = new MediaStreamTrackProcessor({ track }).readable.getReader();
    // A tab that doesn't change may send this track no further picture, but a new track one.
    const late = new Promise((done) => setTimeout(done, 3000, {}));
    const { value: picture } = await Promise.race([pictures.read(), late]);
    if (!picture) {
      track.stop();
      return false;
    }
    const canvas = new OffscreenCanvas(1, 1).getContext('2d');
    canvas.drawImage(picture, -200, -200);
    picture.close();
    track.stop();
    const seen = canvas.getImageData(0, 0, 1, 1).data;
    canvas.fillStyle = colour;
    canvas.fillRect(0, 0, 1, 1);
    const wanted = canvas.getImageData(0, 0, 1, 1).data;
    return wanted.every((value, index) => Math.abs(value - seen[index]) < 40);
  }
</script>`;

/** A remote viewer that watches a tab live, in a page of its own. */
export class LiveViewer extends RemoteViewer {
  /**
   * The base class has a field of the same name, but private # fields can't be reached from a
   * subclass.
   */
  readonly #hub: Hub;
  readonly #screen: number;

  /** `screen` is the id of the web contents with `VIEWER_PAGE`. */
  constructor(hub: Hub, sessionId: string, screen: number) {
    super(hub, sessionId);
    this.#hub = hub;
    this.#screen = screen;
  }

  /** Connects to the tab. Returns the error, or ''. */
  async watch(tabId: string): Promise<string> {
    // The offer must exist before the request, and the answer is applied only if there is no
    // error. The promise resolves before a picture has arrived; sees waits for that.
    const sdp = await this.#evaluate<string>('offer()');
    const { result } = await this.ask('offer', { tabId, sdp });
    const answer = JSON.stringify({ type: 'answer', sdp: result.answerSdp });
    if (!result.error) await this.#evaluate(`peer.setRemoteDescription(${answer})`);
    return result.error;
  }

  async sees(colour: string): Promise<void> {
    await this.#hub.until(`a ${colour} picture`, () => this.#evaluate(`shows('${colour}')`));
  }

  /** Waits for a message, called `news`, for which the expression is true. */
  async hears(expression: string): Promise<void> {
    // The page keeps its messages from the start, so one that came before this call counts too.
    const hasCome = `heard.some((news) => ${expression})`;
    await this.#hub.until(`news of ${expression}`, () => this.#evaluate(hasCome));
  }

  say(message: object): Promise<void> {
    // Encoded twice: the inner call makes the text of the message, the outer one a string literal
    // for the code. { a: 1 } becomes channel.send("{\"a\":1}").
    return this.#evaluate(`channel.send(${JSON.stringify(JSON.stringify(message))})`);
  }

  #evaluate<Result>(code: string): Promise<Result> {
    return this.#hub.evaluate(this.#screen, code);
  }
}

/**
 * Keeps the recorded order, on which isServed relies to find the latest call.
 */
const callsOf = (hub: Hub) => hub.serverEvents().filter((event) => event.event === 'actuator');
