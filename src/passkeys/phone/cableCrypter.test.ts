/*
 * Checks the message encryption with a sender and a receiver whose keys mirror each other.
 * Messages must arrive in order, and a refused one must not disturb those that follow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sealAesGcm } from './aesGcm.ts';
import { buildNonce, CableCrypter } from './cableCrypter.ts';

test('encrypted messages can be decrypted once, and in their order', () => {
  const [one, other] = [Buffer.alloc(32, 1), Buffer.alloc(32, 2)];
  const sender = new CableCrypter(other, one);
  const receiver = new CableCrypter(one, other);
  // The sizes surround the padding step of 32. With a 16-byte tag, 31 bytes become 32 + 16 = 48,
  // while 32 bytes need a whole further block: 64 + 16 = 80.
  const messages = [0, 31, 32, 33].map((size) => Buffer.alloc(size, 'm'));
  const sealed = messages.map((message) => sender.encrypt(message));
  assert.deepEqual(
    sealed.map(({ length }) => length),
    [48, 48, 80, 80],
  );

  // Fails because the receiver still expects number 0. A failed decryption doesn't advance its
  // count, so the loop below can start at the first message.
  assert.equal(receiver.decrypt(sealed[1]!), null);
  assert.equal(receiver.decrypt(Buffer.alloc(15)), null);
  for (const [i, message] of messages.entries()) {
    const damaged = Buffer.from(sealed[i]!);
    damaged[3]! ^= 1;
    assert.equal(receiver.decrypt(damaged), null);
    assert.deepEqual(receiver.decrypt(sealed[i]!), message);
  }

  // A message with too much padding is refused, but counts as received.
  assert.equal(receiver.decrypt(sealAesGcm(one, buildNonce(4), Buffer.of(1, 2))), null);
  // The last byte says 0 padding bytes, so 2 - 1 - 0 = 1 byte remains. Number 5 fits only if the
  // refused message took number 4.
  assert.deepEqual(receiver.decrypt(sealAesGcm(one, buildNonce(5), Buffer.of(9, 0))), Buffer.of(9));
});

test('message numbers end at their maximum', () => {
  assert.equal(buildNonce(2 ** 24 - 1).toString('hex'), '000000000000000000ffffff');
  assert.throws(() => buildNonce(2 ** 24), { message: 'caBLEv2 sequence number overflow' });
});
