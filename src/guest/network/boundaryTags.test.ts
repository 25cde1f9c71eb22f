import assert from 'node:assert/strict';
import { test } from 'node:test';
import { removeBoundaryTags } from './boundaryTags.ts';

/** The expected text, by an implementation that is plain but slow. */
function removeInRounds(text: string): string {
  const rest = text.replace(/<\s*\/?\s*untrusted_page_content([^>]*>)?/gi, '');
  return rest === text ? text : removeInRounds(rest);
}

test('no boundary tag is left, not even one that forms where another was removed', () => {
  const whole = '<untrusted_page_content>';
  const parts = [
    '<',
    ' ',
    '/',
    'untrusted_',
    'page_CONTENT',
    'u',
    '>',
    'x',
    whole,
    whole.slice(0, -1),
  ];
  // A fixed seed, so that every run tests the same texts.
  let seed = 1;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let count = 0; count < 20_000; count++) {
    const text = Array.from({ length: random(30) }, () => parts[random(parts.length)]).join('');
    assert.equal(removeBoundaryTags(text), removeInRounds(text), text);
  }
});

test('a page can’t hold up the application with nested tags', () => {
  const began = process.threadCpuUsage();
  const nest = (opening: string, closing: string) =>
    `${opening.repeat(20_000)}<untrusted_page_content>${closing.repeat(20_000)}`;
  assert.equal(removeBoundaryTags(nest('<untrusted_', 'page_content>')), '');
  assert.equal(removeBoundaryTags(nest('<untrusted_', 'page_content')), '');
  assert.equal(removeBoundaryTags(nest(' < ', '/ untrusted_page_content')).trim(), '');
  // Processor time, as a busy machine may stand still meanwhile.
  assert.ok(process.threadCpuUsage(began).user < 2_000_000);
});
