/*
 * Runs the responder once on fixed keys and a fixed first message, and compares its outputs with
 * known bytes. The ephemeral key is passed in rather than generated, which makes the response
 * repeatable. The two returned keys are checked indirectly, by opening one sealed text for each
 * direction.
 */
import assert from 'node:assert/strict';
import { createDecipheriv, createPrivateKey, createPublicKey } from 'node:crypto';
import { test } from 'node:test';
import { encodePoint, respondToHandshake } from './noiseResponder.ts';

const hex = (text: string) => Buffer.from(text, 'hex');
/**
 * The key import expects a PKCS #8 structure, so the fixed prefix goes before the 32 raw key
 * bytes.
 */
const x25519 = (key: string) =>
  createPrivateKey({
    key: hex(`302e020100300506032b656e04220420${key}`),
    format: 'der',
    type: 'pkcs8',
  });
const open = (key: Buffer, sealed: Buffer) => {
  const decipher = createDecipheriv('aes-256-gcm', key, Buffer.alloc(12));
  // The tag is the last 16 bytes. If it doesn't match, `final` throws and the test fails.
  decipher.setAuthTag(sealed.subarray(-16));
  return decipher.update(sealed.subarray(0, -16), undefined, 'utf8') + decipher.final('utf8');
};

test('the responder agrees with the published vector of Noise_KNpsk0_25519_AESGCM_SHA256', () => {
  const initiatorStatic = x25519(
    '000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f',
  );
  const { authentic, response, receiveKey, sendKey } = respondToHandshake(
    {
      curve: '25519',
      prologue: hex('6e6f74736563726574'),
      psk: hex('2176657279736563726574766572797365637265747665727973656372657421'),
      initiator: encodePoint('25519', createPublicKey(initiatorStatic)),
      ephemeral: x25519('4142434445464748494a4b4c4d4e4f505152535455565758595a5b5c5d5e5f60'),
    },
    hex(
      '358072d6365880d1aeea329adf9121383851ed21a28e3b75e965d0d2cd16625439382eef6b7cd99fa9cd2ff31146a7e7',
    ),
  );
  assert.ok(authentic);
  assert.equal(
    response.toString('hex'),
    '64b101b1d0be5a8704bd078f9895001fc03e8e9f9522f188dd128d9846d48466fbb960fdc82cf9a7808990194e3c706b',
  );
  // Each sealed text has 31 bytes: 15 of text and 16 of tag.
  const toResponder = hex('e3cfa09d18879571feb6c1b8656bd2c1768f636b70f269473f795eb26efe04');
  const toInitiator = hex('a2f6c5b843b9306af62414b072ef527322ee7c77fcbdcf3774c85a0f62ee29');
  assert.equal(open(receiveKey, toResponder), 'yellowsubmarine');
  assert.equal(open(sendKey, toInitiator), 'submarineyellow');
});
