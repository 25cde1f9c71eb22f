import type { CableAssertionResult } from '../assertionTypes.ts';
import { CableCrypter } from './cableCrypter.ts';
import { decodeCbor } from './cbor.ts';
import { NoiseKNpsk0Initiator } from './noise.ts';
import { type CableWebSocketConnection, connectCableWebSocket } from './tunnelSocket.ts';

/** The first byte of every message that follows the phone's greeting. */
const CableMessageType = { SHUTDOWN: 0, CTAP: 1 } as const;
/** The greeting's key for what the authenticator can do. */
const GET_INFO = 1;

interface PhoneQuestion {
  psk: Uint8Array;
  identityPrivateKey: Uint8Array;
  command: Uint8Array;
  /** Throws when the answer is a refusal or can't be trusted. */
  readAnswer(body: Uint8Array): CableAssertionResult;
  /** From here on the phone waits for its user. */
  onAsked(): void;
}

export interface PhoneTunnel {
  answer: Promise<CableAssertionResult>;
  close(): void;
}

/** Puts one question to the phone that waits behind this address. */
export function askThroughTunnel(
  url: string,
  question: PhoneQuestion,
  connect = connectCableWebSocket,
): PhoneTunnel {
  const { promise, resolve, reject } = Promise.withResolvers<CableAssertionResult>();
  let connection: CableWebSocketConnection | undefined;
  let conversation: ReturnType<typeof askPhone>;
  const attempt = connect(url, {
    onOpen(opened) {
      connection = opened;
      conversation = askPhone(question, opened.send);
      conversation.next();
    },
    onMessage(message) {
      try {
        const { done, value } = conversation.next(message);
        if (done) resolve(value);
      } catch (error) {
        reject(error);
      }
    },
    onClose() {
      reject(new Error('[NotAllowedError] caBLEv2 tunnel closed before assertion completed'));
    },
    onError: reject,
  });
  const close = () => {
    connection?.close();
    attempt.abort();
  };
  return { answer: promise, close };
}

/**
 * The client's side of the conversation. A `yield` waits for the phone's next message, so that all
 * stands here in its own order.
 */
function* askPhone(
  question: PhoneQuestion,
  send: (message: Uint8Array) => void,
): Generator<void, CableAssertionResult, Uint8Array> {
  const noise = new NoiseKNpsk0Initiator(question.psk, question.identityPrivateKey);
  send(noise.buildInitialMessage());
  const { readKey, writeKey } = noise.processResponse(yield);
  const crypter = new CableCrypter(readKey, writeKey);

  const greeting = decodeCbor(decrypt(crypter, yield));
  if (!(greeting instanceof Map && greeting.has(GET_INFO))) {
    throw new Error('Invalid caBLEv2 post-handshake CBOR map');
  }
  question.onAsked();
  send(crypter.encrypt(Buffer.concat([Buffer.of(CableMessageType.CTAP), question.command])));

  // The phone may send more than answers, such as keys for being linked, which we never offer.
  let message = decrypt(crypter, yield);
  while (message[0] !== CableMessageType.CTAP) {
    if (message[0] === CableMessageType.SHUTDOWN) {
      throw new Error('[NotAllowedError] caBLEv2 connection shut down by authenticator');
    }
    message = decrypt(crypter, yield);
  }
  const answer = question.readAnswer(message.subarray(1));
  try {
    send(crypter.encrypt(Buffer.of(CableMessageType.SHUTDOWN)));
  } catch {
    // A phone that has gone already needs no goodbye.
  }
  return answer;
}

function decrypt(crypter: CableCrypter, sealed: Uint8Array): Buffer {
  const message = crypter.decrypt(sealed);
  if (!message?.length) throw new Error('Failed to decrypt caBLEv2 tunnel frame');
  return message;
}
