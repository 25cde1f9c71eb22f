/*
 * Passes accepted and refused entries to the validation of made-up files, through a helper that
 * returns either the accepted files or the error text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateVirtualUploadFiles } from './virtualFiles.ts';

const MIB = 1024 * 1024;
const base64Of = (bytes: number) => Buffer.alloc(bytes).toString('base64');
const check = (...entries: unknown[]) => {
  const result = validateVirtualUploadFiles(entries);
  return Array.isArray(result) ? result : result.error;
};

test('made-up files are accepted up to their limits, and refused with a reason', () => {
  const full = base64Of(10 * MIB);
  // The name is trimmed, a missing type gets the generic default, and an empty file is allowed.
  assert.deepEqual(
    check({ name: ' a ', base64: '' }, { name: 'b', mimeType: 'x/y', base64: 'AA==' }),
    [
      { name: 'a', mimeType: 'application/octet-stream', base64: '' },
      { name: 'b', mimeType: 'x/y', base64: 'AA==' },
    ],
  );
  // Each file is exactly at its limit of 10 MiB, and together they stay below the total of 25 MiB.
  assert.equal(check({ name: 'a', base64: full }, { name: 'b', base64: full }).length, 2);

  // The long text ending in `*` has 8 MiB characters, a multiple of four, so only its last
  // character is wrong. That shows that the text is checked to its end.
  const refusals: [entries: unknown[], refusal: string][] = [
    [Array(65).fill({}), 'Cannot attach more than 64 virtual files in one call (got 65)'],
    [[[]], 'Invalid virtual file entry'],
    [[{ base64: '' }], 'Invalid virtual file "unknown"'],
    ...['.', '..', 'a/b', 'a\\b', 'a\0', 'a'.repeat(256)].map((name): [unknown[], string] => [
      [{ name, base64: '' }],
      `Invalid virtual file "${name}"`,
    ]),
    ...[undefined, 'abc', 'a===', '=AAA', 'AA A', 'A'.repeat(8 * MIB - 1).concat('*')].map(
      (base64): [unknown[], string] => [[{ name: 'a', base64 }], 'Invalid virtual file "a"'],
    ),
    [
      [{ name: 'a', base64: base64Of(10 * MIB + 1) }],
      'Virtual file "a" (10485761 bytes) exceeds 10485760-byte limit',
    ],
    [
      Array(3).fill({ name: 'a', base64: full }),
      'Total virtual upload size (31457280 bytes) exceeds 26214400-byte limit',
    ],
  ];
  for (const [entries, refusal] of refusals) assert.equal(check(...entries), refusal);
});
