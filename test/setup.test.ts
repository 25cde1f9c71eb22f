/*
 * Runs installation scripts in a separate Node process, with a small shell script in place of the
 * program they call. That program adds a line to a file on each call, so the tests can count calls
 * besides checking exit status, output and the files left behind.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';

const posix = { skip: process.platform === 'win32' && 'starts shell scripts' };

/** Creates a folder with one program, which records its calls. */
function setUp(t: TestContext, name: string, body: string) {
  const dir = mkdtempSync(join(tmpdir(), 'setup-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const program = join(dir, name);
  // The call is recorded before the body runs, so a call that fails or sends a signal is counted
  // too.
  writeFileSync(program, `#!/bin/sh\necho "$*" >> "$0.calls"\n${body}\n`, { mode: 0o755 });
  return {
    dir,
    program,
    calls: () => readFileSync(`${program}.calls`, 'utf8').trim().split('\n').length,
    run(code: string, env: Record<string, string>) {
      // With `-e` there is no script path in the arguments, so the code finds the folder in
      // `process.argv[1]`.
      const args = ['--input-type=module', '-e', code, dir];
      return spawnSync(process.execPath, args, {
        cwd: join(import.meta.dirname, '..'),
        env: { ...process.env, ...env },
        encoding: 'utf8',
      });
    },
  };
}

test(
  'Ctrl+C during the installation of packages removes the policy that stops services',
  posix,
  (t) => {
    // The program sends SIGINT to the process that started it, but only if the policy file already
    // exists and is executable.
    const { dir, calls, run } = setUp(
      t,
      'apt-get',
      'test -x "$(dirname "$0")/policy" && kill -INT $PPID',
    );
    // After a file has been read, as when older versions of Node start a module.
    const code = `
    const { installFromSystem } = await import('./scripts/systemPackages.js');
    await (await import('node:fs/promises')).readFile(process.argv[1] + '/apt-get');
    await installFromSystem(['x'], process.argv[1] + '/policy');`;
    // 130 is 128 + 2, the usual status after SIGINT. The folder comes first in PATH, so its
    // `apt-get` wins over the system's.
    assert.equal(run(code, { PATH: `${dir}:${process.env.PATH}` }).status, 130);
    assert.equal(calls(), 1, 'the next step must not begin');
    assert.equal(existsSync(join(dir, 'policy')), false);
  },
);

test('a failed download of Electron is repeated only after a day', posix, (t) => {
  const { dir, program, calls, run } = setUp(t, 'node', 'exit 1');
  const code = `
    process.getuid = () => 1000;
    const { installElectron } = await import('./scripts/electron.js');
    installElectron(process.argv[1] + '/node');`;
  const dist = join(dir, 'dist');
  const start = () =>
    run(code, { ELECTRON_OVERRIDE_DIST_PATH: dist, ELECTRON_OZONE_PLATFORM_HINT: 'headless' });
  assert.match(start().stdout, /^Downloading Electron/);
  assert.equal(start().stdout, '');
  assert.equal(calls(), 1);
  // 90,000 s are 25 hours, just over the 86,400 s of a day. `utimesSync` takes seconds, hence the
  // division.
  const yesterday = Date.now() / 1000 - 90_000;
  utimesSync(`${dist}.failed`, yesterday, yesterday);
  start();
  assert.equal(calls(), 2, program);
});
