import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { test } from 'node:test';
import { respondToHandshake } from '../../../standins/phone/noiseResponder.ts';
import { p256KeyPair } from './cableKeys.ts';
import { NoiseKNpsk0Initiator, noiseHkdf } from './noise.ts';

const psk = Buffer.alloc(32, 'psk');
const identity = p256KeyPair();

function handshake(responderPsk = psk) {
  const initiator = new NoiseKNpsk0Initiator(psk, identity.getPrivateKey());
  const answer = respondToHandshake(
    {
      curve: 'P256',
      prologue: Buffer.of(1),
      psk: responderPsk,
      initiator: identity.getPublicKey(),
      ephemeral: generateKeyPairSync('ec', { namedCurve: 'prime256v1' }).privateKey,
    },
    initiator.buildInitialMessage(),
  );
  return { initiator, ...answer };
}

test('keys are derived as in RFC 5869', () => {
  const [first, second] = noiseHkdf(Buffer.alloc(0), Buffer.alloc(22, 0x0b));
  assert.equal(
    first.toString('hex') + second.toString('hex', 0, 10),
    '8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8',
  );
});

test('both sides of a handshake get the same keys', () => {
  const { initiator, authentic, response, receiveKey, sendKey } = handshake();
  assert.ok(authentic);
  const { readKey, writeKey } = initiator.processResponse(response);
  assert.deepEqual([readKey, writeKey], [sendKey, receiveKey]);
});

test('a response that proves nothing is refused', () => {
  const malformed = 'Invalid Noise handshake response length or point format';
  const unproven = 'Noise handshake GCM authentication failed';
  const spoilt: [(response: Buffer) => Buffer, string][] = [
    [(response) => response.subarray(0, 80), malformed],
    [(response) => Buffer.concat([Buffer.of(2), response.subarray(1)]), malformed],
    [(response) => Buffer.concat([response, Buffer.alloc(16)]), unproven],
    [() => handshake(Buffer.alloc(32)).response, unproven],
  ];
  for (const [spoil, message] of spoilt) {
    const { initiator, response } = handshake();
    assert.throws(() => initiator.processResponse(spoil(response)), { message });
  }
  const { initiator } = handshake();
  assert.throws(() => initiator.processResponse(Buffer.alloc(81, 4)), /public key/i);
});
