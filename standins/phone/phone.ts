/*
 * Plays a phone that signs in to a client by a scanned QR code. The code's secret yields the
 * tunnel's path, the key that encrypts the advert and the handshake's pre-shared key. Once the
 * client has connected to the tunnel, the handshake gives one key for each direction, and the
 * messages after it are sealed with a counter as nonce. The chosen behaviour makes the phone
 * deviate at one step of this path, while the assertions check what the client sends.
 */
import assert from 'node:assert/strict';
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  ECDH,
  generateKeyPairSync,
  randomBytes,
  sign,
} from 'node:crypto';
import { appendFileSync } from 'node:fs';
import { encryptCableEid } from '../../src/passkeys/phone/cableEid.ts';
import { CableKeyPurpose, deriveCableKey } from '../../src/passkeys/phone/cableKeys.ts';
import {
  type CborKey,
  type CborValue,
  decodeCbor,
  encodeCbor,
} from '../../src/passkeys/phone/cbor.ts';
import { digitDecode } from '../../src/passkeys/phone/digits.ts';
import { respondToHandshake } from './noiseResponder.ts';
import type { TunnelServer } from './tunnelServer.ts';
import { WebSocketPeer } from './webSocketPeer.ts';

type CborMap = Map<CborKey, CborValue>;

const SHUTDOWN = 0;
const CTAP = 1;
const UPDATE = 2;
/**
 * Equal to `UPDATE`, but found elsewhere: `UPDATE` is the first byte of a decrypted message, this
 * is the command byte after a leading `CTAP`.
 */
const GET_ASSERTION = 2;
const NO_CREDENTIALS = 0x2e;
const USER_PRESENT = 0x01;
const USER_VERIFIED = 0x04;

/** How the phone and its user react to a request. */
export type PhoneBehaviour =
  | 'willing'
  /** Never connects to the tunnel server that its advert names. */
  | 'absent'
  | 'wrongSecret'
  | 'shutsDown'
  | 'hangsUp'
  /** Tests the user's presence, but not their identity. */
  | 'unverified';

/** How the client ended the conversation. */
export interface ConversationEnd {
  /**
   * An encrypted message inside the tunnel, unlike `closeFrame`, which belongs to the WebSocket
   * around it.
   */
  shutdown: boolean;
  closeFrame: boolean;
}

/** A stand-in for a phone that holds one passkey. */
export class Phone {
  readonly credentialId = randomBytes(16);
  readonly userHandle = randomBytes(8);
  readonly #key = generateKeyPairSync('ec', { namedCurve: 'prime256v1' });
  readonly #rpId: string;
  readonly #tunnel: TunnelServer;
  readonly #radio: string;

  /** `radio` is the file that plays the air between phone and scanner. */
  constructor(options: { rpId: string; tunnel: TunnelServer; radio: string }) {
    this.#rpId = options.rpId;
    this.#tunnel = options.tunnel;
    this.#radio = options.radio;
  }

  get publicKey() {
    return this.#key.publicKey;
  }

  /** Scans a QR code and answers its client. Resolves once the client has disconnected. */
  async scan(uri: string, behaviour: PhoneBehaviour = 'willing'): Promise<ConversationEnd> {
    assert.ok(uri.startsWith('FIDO:/'));
    const code = decodeCbor(digitDecode(uri.slice('FIDO:/'.length))) as CborMap;
    assert.equal(code.get(5), 'ga');
    const secret = code.get(1) as Buffer;
    // The salt is empty except for the pre-shared key, which is bound to the advert's content.
    const derive = (purpose: CableKeyPurpose, size: number, salt = Buffer.alloc(0)) =>
      deriveCableKey(secret, salt, purpose, size);

    const routingId = randomBytes(3);
    const tunnelDomain = Buffer.of(1, 0);
    // 1 + 10 + 3 + 2 = 16 bytes.
    const eid = Buffer.concat([Buffer.of(0), randomBytes(10), routingId, tunnelDomain]);
    const tunnelId = derive(CableKeyPurpose.TUNNEL_ID, 16).toString('hex');
    // Nothing resolves this for an `absent` phone, so `scan` then stays pending.
    const connected = Promise.withResolvers<WebSocketPeer>();
    // The path is registered before the advert is written, because a client may connect as soon as
    // it has read the advert, and an unknown path gets a 404.
    if (behaviour !== 'absent') {
      const path = `/cable/connect/${routingId.toString('hex')}/${tunnelId}`;
      this.#tunnel.await(path, (request, socket) =>
        connected.resolve(new WebSocketPeer(request, socket)),
      );
    }
    const advert = encryptCableEid(eid, derive(CableKeyPurpose.EID_KEY, 64));
    appendFileSync(this.#radio, `EID:${advert.toString('hex')}\n`);

    const peer = await connected.promise;
    // For `wrongSecret`, `undefined` selects the default empty salt, which gives a key that
    // differs from the client's.
    const psk = derive(CableKeyPurpose.PSK, 32, behaviour === 'wrongSecret' ? undefined : eid);
    const shutdown = await this.#converse(peer, psk, code.get(0) as Buffer, behaviour);
    // This also waits for the disconnection. `closedByClient` is settled only then, so it has to
    // be read afterwards.
    assert.equal(await peer.receive(), undefined, 'nothing follows the goodbye');
    return { shutdown, closeFrame: peer.closedByClient };
  }

  /** Returns whether the client sent a shutdown message at the end. */
  async #converse(peer: WebSocketPeer, psk: Buffer, identity: Buffer, behaviour: PhoneBehaviour) {
    const hello = await peer.receive();
    if (!hello) return false;
    // `convertKey` expands the identity to the uncompressed point of 65 bytes, the form that
    // `decodePoint` reads and that goes into the handshake's hash.
    const { authentic, response, receiveKey, sendKey } = respondToHandshake(
      {
        curve: 'P256',
        prologue: Buffer.of(1),
        psk,
        initiator: ECDH.convertKey(identity, 'prime256v1') as Buffer,
        ephemeral: generateKeyPairSync('ec', { namedCurve: 'prime256v1' }).privateKey,
      },
      hello,
    );
    assert.equal(authentic, behaviour !== 'wrongSecret');
    peer.send(response);
    // Each direction has its own count, which goes up by one with each message. A skipped or
    // repeated count would give a nonce that the other side doesn't expect.
    let sent = 0;
    let received = 0;
    const send = (message: Buffer) => peer.send(seal(sendKey, sent++, message));
    const receive = async () => {
      const sealed = await peer.receive();
      return sealed && unseal(receiveKey, received++, sealed);
    };

    // The phone speaks first after the handshake. The inner map is encoded separately, so it
    // travels as a byte string within the outer one.
    send(encodeCbor(new Map([[1, encodeCbor(new Map([[1, ['FIDO_2_1']]]))]])));
    const command = await receive();
    if (!command) return false;
    assert.equal(command[0], CTAP);
    if (behaviour === 'hangsUp') peer.close();
    else if (behaviour === 'shutsDown') send(Buffer.of(SHUTDOWN));
    else {
      // 0xa0 is an empty CBOR map. The client has to pass over this update to reach the answer.
      send(Buffer.of(UPDATE, 0xa0));
      send(Buffer.concat([Buffer.of(CTAP), this.#answer(command.subarray(1), behaviour)]));
    }
    const goodbye = await receive();
    return goodbye?.equals(Buffer.of(SHUTDOWN)) ?? false;
  }

  #answer(command: Buffer, behaviour: PhoneBehaviour): Buffer {
    assert.equal(command[0], GET_ASSERTION);
    const parameters = decodeCbor(command, 1) as CborMap;
    const allowed = parameters.get(3) as CborMap[] | undefined;
    const isMine = (credential: CborMap) =>
      this.credentialId.equals(credential.get('id') as Buffer);
    // Without a list of allowed credentials, the relying party's id alone decides. A refusal is a
    // lone status byte, whereas a success starts with 0 and continues with CBOR.
    if (parameters.get(1) !== this.#rpId || (allowed && !allowed.some(isMine))) {
      return Buffer.of(NO_CREDENTIALS);
    }
    const flags = behaviour === 'unverified' ? USER_PRESENT : USER_PRESENT | USER_VERIFIED;
    const rpIdHash = createHash('sha256').update(this.#rpId).digest();
    // 32 bytes of hash, one of flags and a big-endian signature counter that stays at 7, so 37
    // bytes.
    const authenticatorData = Buffer.concat([rpIdHash, Buffer.of(flags, 0, 0, 0, 7)]);
    // The signature covers the authenticator data followed by the client data's hash, in this
    // order.
    const signed = Buffer.concat([authenticatorData, parameters.get(2) as Buffer]);
    const answer = new Map<CborKey, CborValue>([
      [2, authenticatorData],
      [3, sign('sha256', signed, this.#key.privateKey)],
      [4, new Map([['id', this.userHandle]])],
    ]);
    // The id may be omitted when only one credential was allowed.
    if (allowed?.length !== 1) answer.set(1, new Map([['id', this.credentialId]]));
    return Buffer.concat([Buffer.of(0), encodeCbor(answer)]);
  }
}

function seal(key: Buffer, count: number, message: Buffer): Buffer {
  // Pads to a multiple of 32 and always adds at least one byte, since the last byte holds the
  // number of zeros before it. A message of 5 bytes becomes 32, ending in 26. One of 32 bytes
  // becomes 64, ending in 31.
  const padded = Buffer.alloc((message.length + 32) & ~31);
  message.copy(padded);
  padded[padded.length - 1] = padded.length - message.length - 1;
  const cipher = createCipheriv('aes-256-gcm', key, nonce(count));
  return Buffer.concat([cipher.update(padded), cipher.final(), cipher.getAuthTag()]);
}

function unseal(key: Buffer, count: number, sealed: Buffer): Buffer {
  const decipher = createDecipheriv('aes-256-gcm', key, nonce(count));
  decipher.setAuthTag(sealed.subarray(-16));
  const padded = Buffer.concat([decipher.update(sealed.subarray(0, -16)), decipher.final()]);
  // Reverses the padding of `seal`: 32 - 1 - 26 leaves 5 bytes.
  return padded.subarray(0, padded.length - 1 - padded.at(-1)!);
}

function nonce(count: number): Buffer {
  // 24 hex digits make the 12 bytes of the nonce, with the count at the end in big-endian order.
  return Buffer.from(count.toString(16).padStart(24, '0'), 'hex');
}
