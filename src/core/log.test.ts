import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { limitLines, redactWarnings } from './log.ts';

test("Electron's warning of a failed load shows no token in the log", async () => {
  redactWarnings();
  const url = "https://127.0.0.1:1/it's#a&t=secret";
  process.emitWarning(`Failed to load URL: ${url} with error: ERR_FAILED`, 'electron');
  const [{ message, stack }] = await once(process, 'warning');
  assert.match(message, /it's#a&t=REDACTED with error: ERR_FAILED$/);
  assert.ok(!stack.includes('secret'));
});

const TEXT = 'x'.repeat(1_000_000);

test('only the first lines of a flood are logged, and each is cut', (t) => {
  t.mock.method(performance, 'now', () => 0);
  const hear = limitLines();
  const heard: string[][] = [];
  const failure = new Error(TEXT);
  for (let i = 0; i < 1000; i++) {
    const line = { data: [TEXT, failure], date: new Date(), level: 'info' as const };
    const answer = hear(line);
    assert.equal(hear(line), answer, 'the terminal gets what the file gets');
    if (answer) heard.push(answer.data);
  }
  assert.equal(heard.length, 201);
  assert.deepEqual(
    heard[0]?.map(({ length }) => length),
    [200_000, 200_000],
  );
  assert.match(heard.at(-1)?.[0] ?? '', /^Too many lines/);
});
