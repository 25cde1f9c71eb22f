/*
 * Checks how a script executable's report on its own sandbox is judged, and how often an
 * executable is run for one. The first test changes a good report one field at a time and hands it
 * straight to the parser. The second writes small shell programs to a temporary folder, which
 * print that report and count their own runs in a file. Its steps build on each other, since
 * verdicts and counted runs carry over.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { until } from '../../test/until.ts';
import { scriptSandboxVerified, selftestPassed } from './scriptSelftest.ts';

const dir = mkdtempSync(join(tmpdir(), 'selftest-'));
after(() => rmSync(dir, { recursive: true }));

/**
 * Stands in the report as a JSON string, so it is parsed a second time; as a plain object it
 * counts as empty.
 */
const engine = {
  frozen_object_prototype: true,
  frozen_global: true,
  strict_write_throws: true,
  wasm_absent: true,
};
const report = {
  probes: Object.fromEntries(Array.from({ length: 9 }, (_, i) => [`probe${i}`, -1])),
  network_outbound_denied: true,
  fds_open_after_close: [],
  env_foreign: 0,
  js: JSON.stringify(engine),
};

test('a single attempt that gets out of the sandbox fails the self-test', () => {
  const passes = (change: object) =>
    selftestPassed(`log\n${JSON.stringify({ ...report, ...change })}\n\n`);
  assert.equal(passes({}), true);
  const { probe0, ...fewer } = report.probes;
  // Each entry spoils one field. Types count too: the string '-1' and the number 1 in place of
  // true both fail.
  const odd: object[] = [
    { probes: fewer },
    { probes: { ...report.probes, probe0: 0 } },
    { probes: { ...report.probes, probe0: '-1' } },
    { probes: Array(9).fill(-1) },
    { network_outbound_denied: undefined },
    { fds_open_after_close: [3] },
    { env_foreign: '0' },
    { js: engine },
    { js: JSON.stringify({ ...engine, wasm_absent: 1 }) },
  ];
  assert.deepEqual(
    odd.map(passes),
    odd.map(() => false),
  );
  // Only the last line is read, so a good report followed by other text fails.
  assert.equal(selftestPassed(`${JSON.stringify(report)}\nbye`), false);
});

test('each executable is tested once', async (t) => {
  const path = join(dir, 'script');
  const log: string[] = [];
  const verify = () => scriptSandboxVerified(path, (line) => log.push(line));
  const runs = join(dir, 'runs');
  // New text means a new digest, hence another run.
  const program = (end: string) =>
    writeFileSync(
      path,
      `#!/bin/sh\necho "$* $HOME" >> ${runs}\necho '${JSON.stringify(report)}'\n${end}`,
      { mode: 0o700 },
    );
  // There is no file yet: the result is false, and nothing is logged.
  assert.equal(await verify(), false);
  program('exit 0');
  assert.deepEqual(await Promise.all([verify(), verify()]), [true, true]);
  assert.equal(readFileSync(runs, 'utf8'), 'selftest \n');
  program('exit 1');
  // A failure is remembered as well, so these two calls add one run and one log line.
  assert.deepEqual([await verify(), await verify()], [false, false]);
  // A process that the self-test left behind keeps the output open.
  program('/bin/sleep 2 & exec /bin/sleep 30');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const late = verify();
  // Each run writes ten characters, "selftest", a space and a newline, so 30 mean three runs.
  await until('the fourth run', () => readFileSync(runs, 'utf8').length >= 30);
  t.mock.timers.tick(15_000);
  assert.equal(await late, false);
  const results = log.map((line) => line.replace(/sha=[0-9a-f]{12}/, 'sha'));
  assert.deepEqual(
    results,
    ['passed sha exit=0', 'FAILED sha exit=1', 'FAILED sha exit=null'].map(
      (result) => `[ComputerUse] script sandbox selftest ${result}`,
    ),
  );
});
