/*
 * Compares version pairs through `isNewerRelease`, including texts that are no release and must
 * give false on either side.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isNewerRelease } from './serverVersion.ts';

test('only a release can be newer than another release', () => {
  // As floating-point numbers, 32 nines and the same digits ending in 8 would be equal. With one
  // more digit, the candidate is refused.
  const huge = '9'.repeat(32);
  const pairs: [candidate: string, than: string, newer: boolean][] = [
    ['1.10.0', '1.9.9', true],
    ['1.0.1', '1.0', true],
    ['1.2', '1.2.0', false],
    ['01.2', '1.2', false],
    ['1.9', '1.10', false],
    [`1.${huge}`, `1.${huge.slice(0, -1)}8`, true],
    [`1.9${huge}`, '1.0', false],
    ['2.0', '0.0.0', false],
    ['1.2.3-beta', '1.0', false],
    ['1.0', '', false],
  ];
  for (const [candidate, than, newer] of pairs) {
    assert.equal(isNewerRelease(candidate, than), newer, `${candidate} against ${than}`);
  }
});
