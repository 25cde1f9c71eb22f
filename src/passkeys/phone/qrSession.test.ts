import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { test } from 'node:test';
import { decryptCableEid, encryptCableEid } from './cableEid.ts';
import { pad32 } from './cableKeys.ts';
import { decodeCbor } from './cbor.ts';
import { digitDecode, digitEncode } from './digits.ts';
import { generateCableQrSession } from './qrSession.ts';
import { buildCableTunnelConnectUrl, decodeTunnelServerDomain } from './tunnelUrl.ts';

const hex = (text: string) => Buffer.from(text, 'hex');

test('bytes become digits and bytes again', () => {
  const pairs: [string, string][] = [
    ['', ''],
    ['01', '001'],
    ['ff', '255'],
    ['0001', '00256'],
    ['0102', '00513'],
    ['01000000000000', '00000000000000001'],
    ['ffffffffffffff', '72057594037927935'],
    ['ffffffffffffff05', '72057594037927935005'],
    ['010203040506', '006618611909121'],
  ];
  for (const [bytes, digits] of pairs) {
    assert.equal(digitEncode(hex(bytes)), digits);
    assert.equal(digitDecode(digits).toString('hex'), bytes);
  }
  const refused: [string, string][] = [
    ['12 ', 'Digit-encoded input contains non-digit characters'],
    ['1', 'Invalid digit-encoded length: 1'],
    ['256', 'Decoded partial digit chunk overflows remaining bytes'],
    ['72057594037927936', 'Decoded digit chunk overflows 7 bytes'],
  ];
  for (const [digits, message] of refused) assert.throws(() => digitDecode(digits), { message });
});

test('a QR code holds the public key and secret from which both sides derive the other keys', () => {
  const qrSecret = hex('000102030405060708090a0b0c0d0e0f');
  // With the private key 1 the public key is the curve's base point.
  const session = generateCableQrSession({
    identityPrivateKey: pad32(Buffer.of(1)),
    qrSecret,
    nowSeconds: 1_800_000_000,
  });
  assert.match(session.qrUri, /^FIDO:\/\d{168}$/);
  const point = hex('036b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296');
  assert.deepEqual(
    decodeCbor(digitDecode(session.qrUri.slice('FIDO:/'.length))),
    new Map<number, unknown>([
      [0, point],
      [1, qrSecret],
      [2, 2],
      [3, 1_800_000_000],
      [4, false],
      [5, 'ga'],
    ]),
  );
  const extracted = createHmac('sha256', Buffer.alloc(32)).update(qrSecret).digest();
  const firstBlock = (purpose: number) =>
    createHmac('sha256', extracted)
      .update(Buffer.of(purpose, 0, 0, 0, 1))
      .digest();
  assert.deepEqual(session.eidKey.subarray(0, 32), firstBlock(1));
  assert.deepEqual(session.tunnelId, firstBlock(2).subarray(0, 16));
  assert.deepEqual(session.identityPrivateKey, pad32(Buffer.of(1)));
  const message = 'qrSecret must be exactly 16 bytes';
  assert.throws(() => generateCableQrSession({ qrSecret: Buffer.alloc(15) }), { message });
});

test('only an advert made with the same key can be decrypted', () => {
  const key = Buffer.alloc(64, 'key');
  const eid = (start: number, domainId: number) => {
    const plaintext = hex('00a0a1a2a3a4a5a6a7a8a9b0b1b20000');
    plaintext[0] = start;
    plaintext.writeUInt16LE(domainId, 14);
    return plaintext;
  };
  const advert = encryptCableEid(eid(0, 266), key);
  const heard = decryptCableEid(Buffer.concat([advert, hex('01020304')]), key)!;
  assert.equal(heard.nonce.toString('hex'), 'a0a1a2a3a4a5a6a7a8a9');
  assert.equal(
    buildCableTunnelConnectUrl(heard, hex('00ff')),
    'wss://cable.wufkweyy3uaxb.com/cable/connect/b0b1b2/00ff',
  );
  for (let at = 0; at < advert.length; at++) {
    const damaged = Buffer.from(advert);
    damaged[at]! ^= 1;
    assert.equal(decryptCableEid(damaged, key), null);
  }
  assert.equal(decryptCableEid(advert.subarray(0, 19), key), null);
  for (const [domainId, known] of [
    [0, true],
    [1, true],
    [2, false],
    [255, false],
    [256, true],
  ] as const) {
    assert.equal(decryptCableEid(encryptCableEid(eid(0, domainId), key), key) !== null, known);
  }
  const message = 'EID plaintext must be 16 bytes starting with 0x00';
  assert.throws(() => encryptCableEid(eid(1, 0), key), { message });
});

test('domain ids lead to their tunnel server', () => {
  // An example from the standard.
  assert.equal(decodeTunnelServerDomain(266), 'cable.wufkweyy3uaxb.com');
  assert.match(decodeTunnelServerDomain(0xffff), /^cable\.[a-z2-7]+\.(com|org|net|info)$/);
  for (const id of [-1, 2, 255, 65_536]) {
    const message = `Unrecognized caBLEv2 tunnel domain ID: ${id}`;
    assert.throws(() => decodeTunnelServerDomain(id), { message });
  }
});
