import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { redactWarnings } from './log.ts';

test('the shell’s warning of a failed load shows no token', async () => {
  redactWarnings();
  const url = "https://127.0.0.1:1/it's#a&t=secret";
  process.emitWarning(`Failed to load URL: ${url} with error: ERR_FAILED`, 'electron');
  const [{ message, stack }] = await once(process, 'warning');
  assert.match(message, /it's#a&t=REDACTED with error: ERR_FAILED$/);
  assert.ok(!stack.includes('secret'));
});
