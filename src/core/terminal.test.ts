/*
 * Starts a child process with an unreadable input, closes its output pipes at their first data,
 * and checks that it still ends with its own exit code.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { openSync } from 'node:fs';
import { test } from 'node:test';

/**
 * The pauses spread the lines over some 200 ms, so that later ones meet closed pipes. Exit code 7
 * shows that the loop has run to its end.
 */
const PROGRAM = `
const { readInputLines, surviveClosedOutput } = await import(process.argv[1]);
surviveClosedOutput();
readInputLines(() => {});
for (let line = 0; line < 20; line++) {
  console.log(line);
  console.error(line);
  await new Promise((resolve) => setTimeout(resolve, 10));
}
process.exit(7);
`;

test("the application survives a closed output and an input that it can't read", async () => {
  const args = ['--input-type=module', '-e', PROGRAM, import.meta.resolve('./terminal.ts')];
  // `nohup` gives programs such an input.
  const input = openSync('/dev/null', 'w');
  const child = spawn(process.execPath, args, { stdio: [input, 'pipe', 'pipe'] });
  for (const output of [child.stdout, child.stderr]) output?.once('data', () => output.destroy());
  assert.deepEqual(await once(child, 'exit'), [7, null]);
});
