import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { test } from 'node:test';
import type { CableAssertionRequest } from '../assertionTypes.ts';
import { type CborValue, decodeCbor, encodeCbor } from './cbor.ts';
import { buildCollectedClientDataJson, canonicalizeWebAuthnChallenge } from './clientData.ts';
import { prepareAssertion } from './prepareAssertion.ts';

const origin = 'https://login.example.com';
const challengeBase64Url = Buffer.alloc(16, 'c').toString('base64url');
const prepare = (request: Partial<CableAssertionRequest> = {}) =>
  prepareAssertion({ requestId: 'r', challengeBase64Url, ...request }, origin);
const id = (text: string) => ({ idBase64Url: Buffer.from(text).toString('base64url') });

test('client data has one canonical spelling', () => {
  const { clientDataJSON, clientDataHash } = buildCollectedClientDataJson(
    'YWJj',
    'https://example.com',
  );
  assert.equal(
    clientDataJSON.toString(),
    '{"type":"webauthn.get","challenge":"YWJj","origin":"https://example.com","crossOrigin":false}',
  );
  assert.deepEqual(clientDataHash, hash('sha256', clientDataJSON, 'buffer'));
  // The unused bits of the last character are cleared.
  assert.equal(canonicalizeWebAuthnChallenge('YR').canonicalBase64Url, 'YQ');
});

test('an invalid passkey request is refused', () => {
  const refused: [Partial<CableAssertionRequest>, string][] = [
    [{ requestId: '' }, '[TypeError] Missing WebAuthn requestId'],
    [
      { rpId: 'example.org' },
      '[SecurityError] Invalid WebAuthn rpId "example.org" for origin "https://login.example.com"',
    ],
    [{ challengeBase64Url: 'YWJj==' }, '[TypeError] Invalid Base64URL WebAuthn challenge'],
    [
      { challengeBase64Url: 'YWJj' },
      '[TypeError] WebAuthn challenge length (3 bytes) must be in 16..65536',
    ],
    [
      { challengeBase64Url: Buffer.alloc(65_537).toString('base64url') },
      '[TypeError] WebAuthn challenge length (65537 bytes) must be in 16..65536',
    ],
    [
      { allowCredentials: [{ idBase64Url: { length: 1e9 } as never }] },
      '[TypeError] Invalid credential ID',
    ],
    [{ allowCredentials: [id('x'.repeat(1024))] }, '[TypeError] Invalid credential ID'],
    [{ allowCredentials: Array(1025).fill(id('a')) }, '[TypeError] Too many allowed credentials'],
  ];
  for (const [request, message] of refused) assert.throws(() => prepare(request), { message });
});

test('the CTAP2 command asks for no more than the page does', () => {
  const parameters = (request: Partial<CableAssertionRequest>) => {
    const { command } = prepare(request);
    assert.equal(command[0], 2);
    return decodeCbor(command, 1) as Map<number, CborValue>;
  };
  const bare = parameters({ rpId: 7 as never, userVerification: 'discouraged' });
  assert.deepEqual([...bare.keys()], [1, 2]);
  assert.equal(bare.get(1), 'login.example.com');
  const full = parameters({ rpId: 'EXAMPLE.com', allowCredentials: [id('b'), id('a')] });
  assert.equal(full.get(1), 'example.com');
  const credential = (name: string) =>
    new Map<string, CborValue>([
      ['id', Buffer.from(name)],
      ['type', 'public-key'],
    ]);
  assert.deepEqual(full.get(3), [credential('b'), credential('a')]);
  assert.deepEqual(full.get(5), new Map([['uv', true]]));
});

test('an invalid answer of the phone is refused with a reason', () => {
  const data = (flags: number, rpId = 'login.example.com') =>
    Buffer.concat([hash('sha256', rpId, 'buffer'), Buffer.of(flags, 0, 0, 0, 0)]);
  const answer = (...entries: [number, CborValue][]) =>
    Buffer.concat([Buffer.of(0), encodeCbor(new Map(entries))]);
  const signed = (authenticatorData: Buffer) => answer([2, authenticatorData], [3, Buffer.of(1)]);
  const allowed = { allowCredentials: [id('a')] };

  const refused: [Partial<CableAssertionRequest>, Buffer, string][] = [
    [{}, Buffer.alloc(0), 'Empty CTAP2 assertion response'],
    [{}, Buffer.of(0x2e), 'CTAP2 authenticatorGetAssertion failed with status 0x2e'],
    [{}, Buffer.of(0, 1), 'CTAP2 assertion response is not a CBOR map'],
    [{}, answer([2, data(5)]), 'CTAP2 assertion response missing authenticatorData or signature'],
    [
      {},
      signed(data(5).subarray(1)),
      '[SecurityError] Authenticator data is shorter than 37 bytes',
    ],
    [
      {},
      signed(data(5, 'example.com')),
      '[SecurityError] Authenticator rpIdHash does not match requested rpId',
    ],
    [{}, signed(data(4)), '[NotAllowedError] Authenticator did not assert User Presence (UP)'],
    [
      { userVerification: 'required' },
      signed(data(1)),
      '[NotAllowedError] Authenticator did not assert User Verification (UV)',
    ],
    [{}, signed(data(5)), 'CTAP2 assertion response omitted credential ID'],
    [
      { allowCredentials: [id('a'), id('b')] },
      signed(data(5)),
      'CTAP2 assertion response omitted credential ID',
    ],
  ];
  for (const [request, body, message] of refused) {
    assert.throws(() => prepare(request).readAnswer(body), { message });
  }
  const result = prepare({ ...allowed, userVerification: 'preferred' }).readAnswer(signed(data(1)));
  assert.equal(result.id, id('a').idBase64Url);
  assert.equal(result.userHandleBase64Url, null);
});
