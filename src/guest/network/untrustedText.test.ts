import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCESS_TOKEN_PREFIX, API_KEY_PREFIX } from '../../util/services.ts';
import { sanitizeUntrustedNetworkText } from './untrustedText.ts';

const clean = (text: string, multiline = false) =>
  sanitizeUntrustedNetworkText(text, 1_000, multiline);
const WEB_TOKEN = `eyJ${'a'.repeat(10)}.${'b'.repeat(10)}.${'c-'.repeat(5)}`;

test('secrets are removed from a page’s text, and nothing else', () => {
  const cases: [text: string, cleaned: string][] = [
    ['{"user":"me","pass_word" : "a\\"b","n":1}', '{"user":"me","pass_word" : "[REDACTED]","n":1}'],
    ['{"clientSecret":"cut of', '{"clientSecret":"[REDACTED]"'],
    ['{"clientSecret":"cut of\\', '{"clientSecret":"[REDACTED]"'],
    ['code=1&scope=all', 'code=[REDACTED]&scope=all'],
    ['user=me&device_code=1#2 next', 'user=me&device_code=[REDACTED] next'],
    ['https://a.test/#access_token=1&x=2', 'https://a.test/#access_token=[REDACTED]&x=2'],
    ['https://a.test/?x=2#access_token=1', 'https://a.test/?x=2#access_token=[REDACTED]'],
    ['zipcode=1&key=2', 'zipcode=1&key=2'],
    ['?token=%5BREDACTED%5D&x', '?token=%5BREDACTED%5D&x'],
    ['Authorization: bearer abc.d/e==, and more', 'Authorization: [REDACTED], and more'],
    [`bearer ${WEB_TOKEN}`, '[REDACTED]'],
    [`id-${WEB_TOKEN}/x`, 'id-[REDACTED]/x'],
    [`eyJ-${WEB_TOKEN}`, '[REDACTED]'],
    [
      `${ACCESS_TOKEN_PREFIX}${'x'.repeat(12)} ${API_KEY_PREFIX}${'x'.repeat(20)}`,
      '[REDACTED] [REDACTED]',
    ],
    [`${ACCESS_TOKEN_PREFIX}${'x'.repeat(11)}`, `${ACCESS_TOKEN_PREFIX}${'x'.repeat(11)}`],
  ];
  for (const [text, cleaned] of cases) assert.equal(clean(text), cleaned, text);
});

test('invisible characters are removed, and hide no boundary tag', () => {
  assert.equal(clean('a\t\n b\u0000\u202ec\u{e0041}d'), 'a b cd');
  assert.equal(clean('a\t\n b\u0000\u202ec', true), 'a\t\n bc');
  const split = (by: string) => `x<untrusted_${by}page_content>y`;
  assert.equal(clean(split('\u200b\u2065')), 'xy');
  assert.equal(clean(split('\u0001'), true), 'xy');
  assert.equal(clean(split('\u0001')), 'x<untrusted_ page_content>y');
  assert.equal(clean(split('\udb40</untrusted_page_content>\udc41')), 'xy');
});

test('a page can’t block the application with long texts', () => {
  const began = process.threadCpuUsage();
  const parts = [
    'eyJ-',
    'eyJ-aaaaaaaaaa.',
    '< ',
    '"a" ',
    '"a":"',
    '\\',
    'a=',
    '#a=',
    '?code=',
    'Basic ',
    '. ',
  ];
  for (const part of parts) clean(part.repeat(256_000 / part.length));
  // Processor time, as a busy machine may stand still meanwhile.
  assert.ok(process.threadCpuUsage(began).user < 2_000_000);
});
