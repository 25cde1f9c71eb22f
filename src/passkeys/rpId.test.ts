/*
 * Checks which relying party ids `isValidRpIdForOrigin` accepts for the origin of a page. Pairs of
 * id and origin from two tables go through it, and the pair is the message of a failed check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isValidRpIdForOrigin } from './rpId.ts';

test('an origin may ask only for relying parties of its own domain', () => {
  const valid: [string, string][] = [
    ['example.com', 'https://example.com:8443'],
    ['Example.COM', 'https://login.example.com'],
    ['example.co.uk', 'https://login.example.co.uk'],
    ['localhost', 'http://localhost:3000'],
    ['127.0.0.1', 'https://127.0.0.1'],
  ];
  const invalid: [string, string][] = [
    ['example.com', 'http://example.com'],
    ['example.com', 'null'],
    ['', 'https://example.com'],
    ['com', 'https://example.com'],
    ['co.uk', 'https://example.co.uk'],
    ['com.xy', 'https://example.com.xy'],
    ['github.io', 'https://somebody.github.io'],
    ['ample.com', 'https://example.com'],
    ['other.example.com', 'https://example.com'],
    ['-x.example.com', 'https://-x.example.com'],
    ['example..com', 'https://example.com'],
    ['example.com/', 'https://example.com'],
    ['127.0.0.1', 'http://localhost'],
    ['192.168.1.10', 'https://192.168.1.10'],
    ['[::1]', 'https://[::1]'],
  ];
  for (const [rpId, page] of valid) assert.ok(isValidRpIdForOrigin(rpId, page), `${rpId} ${page}`);
  for (const [rpId, page] of invalid) {
    assert.ok(!isValidRpIdForOrigin(rpId, page), `${rpId} ${page}`);
  }
});
