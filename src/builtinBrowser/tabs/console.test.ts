/*
 * Calls the console filter with plain objects and compares what it returns. The length cases sit
 * on both sides of each limit, because an ordinary message that is too long is shortened while a
 * selection that is too long is dropped whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeWcvConsoleMessageEvent, parseConsoleSeverity } from './console.ts';

const SELECTION = '__VMR_BROWSER_SELECTION__';

test("the Hub page gets only warnings, errors and selections of a page's console, cut to length", () => {
  const cases: [level: unknown, message: string, expected: string | undefined][] = [
    ['error', 'a', 'a'],
    ['WARN', 'x'.repeat(512), 'x'.repeat(512)],
    ['warning', 'x'.repeat(513), `${'x'.repeat(511)}…`],
    ['info', 'a', undefined],
    ['error', '', undefined],
    ['debug', SELECTION.padEnd(65_536, 'x'), SELECTION.padEnd(65_536, 'x')],
    ['error', SELECTION.padEnd(65_537, 'x'), undefined],
  ];
  for (const [level, message, expected] of cases) {
    assert.equal(normalizeWcvConsoleMessageEvent({ level, message })?.message, expected);
  }
  const sourceId = 'https://site.test/'.padEnd(300, 'x');
  assert.deepEqual(
    normalizeWcvConsoleMessageEvent({ level: 3, message: 'a', lineNumber: 7.9, sourceId }),
    {
      level: 3,
      consoleLevel: 'error',
      message: 'a',
      line: 7,
      lineNumber: 7,
      sourceId: sourceId.slice(0, 256),
    },
  );
  for (const foreign of ['devtools://devtools/a.js', 'chrome-extension://a/b.js']) {
    const report = { level: 'error', message: 'a', sourceId: foreign };
    assert.equal(normalizeWcvConsoleMessageEvent(report), undefined);
  }
});

test('the level of a console message is read from a name or a number', () => {
  // 9 is capped to 3 and -1 raised to 0; 2.5 gives 1, as only exactly 2 is a warning.
  const levels = [9, 2, 2.5, 1, 0, -1, Number.NaN, 'verbose', 'log', undefined];
  assert.deepEqual(levels.map(parseConsoleSeverity), [3, 2, 1, 1, 0, 0, 1, 0, 1, 1]);
});
