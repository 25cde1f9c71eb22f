import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { limitLines, redactWarnings } from './log.ts';

test('the shell’s warning of a failed load shows no token', async () => {
  redactWarnings();
  const url = "https://127.0.0.1:1/it's#a&t=secret";
  process.emitWarning(`Failed to load URL: ${url} with error: ERR_FAILED`, 'electron');
  const [{ message, stack }] = await once(process, 'warning');
  assert.match(message, /it's#a&t=REDACTED with error: ERR_FAILED$/);
  assert.ok(!stack.includes('secret'));
});

const TEXT = 'x'.repeat(1_000_000);

test('of a flood of lines only the first are logged, each cut', () => {
  const hear = limitLines();
  const heard: string[] = [];
  for (let i = 0; i < 1000; i++) {
    const line = { data: [TEXT], date: new Date(), level: 'info' as const };
    const answer = hear(line);
    assert.equal(hear(line), answer, 'the terminal gets what the file gets');
    if (answer) heard.push(answer.data[0]);
  }
  assert.equal(heard.length, 201);
  assert.equal(heard[0]?.length, 200_000);
  assert.match(heard.at(-1) ?? '', /^Too many lines/);
});
