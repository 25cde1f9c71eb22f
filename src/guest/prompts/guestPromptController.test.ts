import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deriveVerifiedOrigin } from './guestPromptController.ts';

test('a card names the origin that asks, or at least its kind', () => {
  const cases: [frameOrigin: string, url: string, shown: string][] = [
    ['https://a.test:8443', 'https://b.test/', 'https://a.test:8443'],
    ['null', 'http://b.test/path', 'http://b.test'],
    ['file://', 'file:///home/page.html', 'file'],
    ['null', 'data:text/html,', 'data'],
    ['', '', 'unknown'],
  ];
  for (const [frameOrigin, url, shown] of cases) {
    assert.equal(deriveVerifiedOrigin(frameOrigin, url), shown);
  }
});
