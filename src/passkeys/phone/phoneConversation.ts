import type { CableAssertionResult } from '../assertionTypes.ts';
import { CableCrypter } from './cableCrypter.ts';
import { decodeCbor } from './cbor.ts';
import { NoiseKNpsk0Initiator } from './noise.ts';
import { type CableWebSocketConnection, connectCableWebSocket } from './tunnelSocket.ts';

/** Message types: the first byte of each message after the phone's greeting. */
const CableMessageType = { SHUTDOWN: 0, CTAP: 1 } as const;
/** The key under which the greeting describes the authenticator. */
const GET_INFO = 1;

interface PhoneQuestion {
  psk: Uint8Array;
  identityPrivateKey: Uint8Array;
  command: Uint8Array;
  /** Validates the phone's answer. Throws if the phone refuses or the answer is invalid. */
  readAnswer(body: Uint8Array): CableAssertionResult;
  /** Called when the request is sent, and the phone waits for its user. */
  onAsked(): void;
}

export interface PhoneTunnel {
  answer: Promise<CableAssertionResult>;
  close(): void;
}

/** Sends one passkey request to the phone that waits at this address. */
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
 * The client's side of the conversation with the phone. Each `yield` waits for the phone's next message, so the
 * code reads in the order of the protocol.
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

  // The phone may send other messages first, such as keys for linking, which this client doesn't support.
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
    // The phone may have disconnected already.
  }
  return answer;
}

function decrypt(crypter: CableCrypter, sealed: Uint8Array): Buffer {
  const message = crypter.decrypt(sealed);
  if (!message?.length) throw new Error('Failed to decrypt caBLEv2 tunnel frame');
  return message;
}
