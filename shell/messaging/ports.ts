/*
 * Links message ports in pairs within one process. A posted message is copied through the codec,
 * then passed by way of `later` to the other end, which hands it to its one listener or queues it.
 * Setting a listener, directly or by `start`, empties that queue in order. Closing either end
 * unlinks both.
 */
import { ElectronObject } from '../electronObject.ts';
import { codec } from '../page/codec.ts';
import { later } from '../state.ts';

type Supported = Pick<Electron.MessagePortMain, 'postMessage' | 'start' | 'close'>;

/** One end of a message channel. Messages wait until this end has a listener. */
export class MessagePortMain extends ElectronObject implements Supported {
  #peer: MessagePortMain | undefined;
  #listener: ((data: unknown) => void) | undefined;
  #waiting: unknown[] = [];

  static pair(): [MessagePortMain, MessagePortMain] {
    const [first, second] = [new MessagePortMain(), new MessagePortMain()];
    first.#peer = second;
    second.#peer = first;
    return [first, second];
  }

  /** Sets the function that gets the port's messages, in place of events. */
  static listen(port: MessagePortMain, listener: (data: unknown) => void): void {
    port.#listener = listener;
    // `splice(0)` empties the queue before the first call, so a listener set later doesn't get the
    // same messages again.
    for (const data of port.#waiting.splice(0)) listener(data);
  }

  postMessage(message: unknown, transfer: unknown[] = []): void {
    if (transfer.length > 0) throw new Error("The stand-in shell can't send ports through ports");
    const data = codec.decode(codec.encode(message));
    // Read now, not in the callback: a message posted just before `close` still arrives, although
    // `close` clears the link.
    const peer = this.#peer;
    if (peer) later(() => peer.#hear(data));
  }

  start(): void {
    MessagePortMain.listen(this, (data) => this.emit('message', { data, ports: [] }));
  }

  close(): void {
    const peer = this.#peer;
    this.#peer = undefined;
    // Closing clears both links, so a second call from either end stops here and each port emits
    // `close` once.
    if (!peer) return;
    peer.#peer = undefined;
    later(() => {
      this.emit('close');
      peer.emit('close');
    });
  }

  #hear(data: unknown): void {
    if (this.#listener) this.#listener(data);
    else this.#waiting.push(data);
  }
}

export class MessageChannelMain {
  readonly port1: MessagePortMain;
  readonly port2: MessagePortMain;

  constructor() {
    [this.port1, this.port2] = MessagePortMain.pair();
  }
}
