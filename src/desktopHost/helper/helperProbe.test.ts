/*
 * Checks two ways to describe the desktop without a lasting helper: a single short run of a real
 * program, and the shared probe, which puts the application's own grants over the reported ones
 * and uses a fallback if the run fails.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DesktopPrograms } from '../../../standins/desktop/program.ts';
import { IdleHelperProbe, probeHelperOnce } from './helperProbe.ts';

test('a helper that is started only to describe the desktop ends at once', async () => {
  using programs = new DesktopPrograms();
  // A busy machine may start programs more slowly than the application allows.
  const { ok, helper_version } = await probeHelperOnce(programs.helper, {}, 60_000);
  assert.deepEqual([ok, helper_version], [true, '1.0']);
  const [start] = programs.starts(programs.helper, 'probe');
  assert.deepEqual(start?.args, ['probe', '--no-tcc']);
  // `echo` prints its arguments, which aren't JSON, while `false` fails by its exit code.
  await assert.rejects(probeHelperOnce('/bin/echo', {}), SyntaxError);
  await assert.rejects(probeHelperOnce('/bin/false', {}));
});

test("the description of the desktop has the application's own grants while no helper runs", async (t) => {
  let runs = 0;
  let isFailing = false;
  const { mock: warn } = t.mock.method(console, 'warn', () => {});
  const idle = new IdleHelperProbe({
    async probeOnce() {
      runs++;
      if (isFailing) throw new Error('gone');
      return { version: 1, grants: { accessibility: false, screen_recording: false } };
    },
    // The text 'yes' isn't `true`, so it counts as a missing grant, while `accessibility`
    // overrides the helper's `false`.
    hubGrants: () => ({ accessibility: true, screen_recording: 'yes' as never }),
    fallback: () => ({ version: 0 }),
  });
  const grants = { accessibility: true, screen_recording: false };
  const both = await Promise.all([idle.probe(), idle.probe()]);
  assert.deepEqual(both, Array(2).fill({ version: 1, grants }));
  assert.equal(runs, 1);
  isFailing = true;
  // These probes run one after the other and both fail, but only the first failure in a row warns.
  assert.deepEqual([await idle.probe(), await idle.probe()], Array(2).fill({ version: 0 }));
  const warning = '[ComputerUse] helper probe failed; reporting the Hub grants: Error: gone';
  assert.deepEqual(
    warn.calls.map((call) => call.arguments.join(' ')),
    [warning],
  );
});
