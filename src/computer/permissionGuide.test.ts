/*
 * Runs PermissionGuide against a helper that is first missing, then not executable, then working.
 * The helper is a shell script that leaves its process id in a file, so the test can tell which
 * panel's process is alive. Only setTimeout is mocked: the processes are real, so their starts and
 * ends are awaited with until.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { isRunning } from '../../test/processes.ts';
import { until } from '../../test/until.ts';
import { PermissionGuide } from './permissionGuide.ts';

const folder = mkdtempSync(join(tmpdir(), 'hub-guide-'));
after(() => rmSync(folder, { recursive: true }));

test('a panel that does not close is killed, and one that cannot start is reported', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const helperPath = join(folder, 'helper');
  const app = { bundlePath: '/Foo.app', name: 'Foo' };
  const { mock } = t.mock.method(console, 'log', () => {});
  const said = (text: string) => mock.calls.some((call) => call.arguments[0].includes(text));
  const guide = new PermissionGuide({ helperPath, env: {} });
  assert.equal(guide.show('accessibility', app), false);
  assert.ok(said('[PermGuide] helper binary missing; no guide'));
  // The file exists, so it passes the guide's check, but without the execute permission its start
  // fails. Thanks to exec, sleep keeps the process id that the script wrote, so killing that id
  // ends the whole helper.
  writeFileSync(helperPath, `#!/bin/sh\necho $$ > ${folder}/$3\nexec sleep 100\n`, { mode: 0o600 });
  assert.equal(guide.show('accessibility', app), false);
  await until('a failed start', () => said('guide gone (error: '));

  chmodSync(helperPath, 0o700);
  const pidOf = (pane: string) => {
    try {
      return Number(readFileSync(join(folder, pane), 'utf8'));
    } catch {
      // While there is no file yet, 0 makes until go on waiting. An empty file also gives 0.
      return 0;
    }
  };
  assert.equal(guide.show('accessibility', app), true);
  await until('a panel', () => pidOf('accessibility'));
  // Asking for another pane closes the first panel, whose process ignores that and is killed 3000
  // ms later, not at 2999.
  assert.equal(guide.show('screenRecording', app), true);
  await until('the other panel', () => pidOf('screenRecording'));
  t.mock.timers.tick(2999);
  assert.equal(isRunning(pidOf('accessibility')), true);
  t.mock.timers.tick(1);
  await until('the end of the program', () => !isRunning(pidOf('accessibility')));
  // The current panel is about screen recording, so this grant must not close it, even after
  // another 3000 ms.
  guide.setGranted('accessibility');
  t.mock.timers.tick(3000);
  assert.equal(isRunning(pidOf('screenRecording')), true);
  process.kill(pidOf('screenRecording'));
  await until('the end of the panel', () => said('guide gone (signal SIGTERM); not restarting'));
});
