/*
 * Checks how the environment is found in a shell's output, how a shell is run and ended, and when
 * another one takes over. The parser gets plain texts, while the other tests start real processes,
 * either installed shells or small scripts, with a fresh temporary folder as HOME. Where a timeout
 * has to pass, the timers are mocked and stepped by hand.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { restoreEnvironment } from '../../test/environment.ts';
import { until } from '../../test/until.ts';
import { loadLoginShellEnv, parseShellEnvOutput, readLoginShellEnv } from './loginShellEnv.ts';

restoreEnvironment();
/**
 * Has to equal the module's own delimiter, which isn't exported.
 */
const MARK = '_VMR_SHELL_ENV_DELIMITER_';
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'login-shell-'));
  process.env.HOME = home;
});
afterEach(() => {
  // Removing the folder is also what ends the background jobs of the start-up files.
  rmSync(home, { recursive: true, maxRetries: 5 });
});

/** Writes a script that serves as the login shell. */
function shellOf(body: string): string {
  const path = join(home, 'shell');
  writeFileSync(path, `#!/bin/sh\n${body}\n`, { mode: 0o755 });
  return path;
}

test('the environment ends at the first delimiter that begins a line', () => {
  // In the first case the listing ends before `C=3`, and a name ends at the first `=`, so A is
  // `1=2`. A NUL selects the exact format, in which line breaks, colours and a delimiter within a
  // value stay. An empty result is a complete listing of skipped names, while undefined means that
  // no end or no variable was found.
  const cases: [string, string, ReturnType<typeof parseShellEnvOutput>][] = [
    [
      'noise, a value with the marker, later noise',
      `hello${MARK}A=1=2\n_=${MARK}\nB=\n${MARK}C=3\n${MARK}`,
      { A: '1=2', B: '' },
    ],
    [
      'colours, a title, an unfinished sequence',
      `${MARK}\x1b[1;32mA=\x1b]0;title\x07x\x1b[0m\nB=\x1b]0;open\nC=3\n${MARK}`,
      { A: 'x', B: '', C: '3' },
    ],
    ['only skipped names', `${MARK}PWD=/\nSHLVL=1\nDISABLE_AUTO_UPDATE=true\n${MARK}`, {}],
    [
      'whole values, a title before the first and before the end',
      `${MARK}\x1b]0;env\x07A=1\nPATH=/evil\0B=\x1b[1mx\n${MARK}\0\x1b]0;echo\x07${MARK}`,
      { A: '1\nPATH=/evil', B: `\x1b[1mx\n${MARK}` },
    ],
    ['no variable at all', `${MARK}=x\nnothing\n${MARK}`, undefined],
    ['an open listing', `${MARK}A=1\nB=2${MARK}`, undefined],
    ['no listing', 'A=1', undefined],
  ];
  for (const [name, text, expected] of cases) {
    assert.deepEqual(parseShellEnvOutput(text), expected, name);
  }
});

/** Background job that keeps the shell's output open until the test's home folder is removed. */
const LASTING_JOB = `sh -c 'while [ -d "$HOME" ]; do sleep 0.1; done' &`;

const SHELLS: [shell: string, startUpFile: string, exports: string][] = [
  ['/bin/bash', '.bash_profile', 'export FROM_PROFILE="a b"'],
  ['/bin/zsh', '.zprofile', 'export FROM_PROFILE="a b"'],
  ['/bin/tcsh', '.login', 'setenv FROM_PROFILE "a b"'],
];
for (const [shell, file, exports] of SHELLS) {
  test(`the environment of ${shell} has what its start-up files export`, {
    skip: !existsSync(shell),
  }, async () => {
    // The echo puts noise before the first delimiter. The job keeps the output open, so the read
    // has to resolve without waiting for its end.
    writeFileSync(join(home, file), `${exports}\necho hi\n${LASTING_JOB}\n`);
    // Split at its line breaks, this value would yield a PATH of its own.
    process.env.PRIVATE_KEY = 'BEGIN\nPATH=/evil\nEND';
    const environment = await readLoginShellEnv({ shell, timeoutMs: 60_000 });
    assert.equal(environment.FROM_PROFILE, 'a b');
    assert.equal(environment.PRIVATE_KEY, process.env.PRIVATE_KEY);
    assert.notEqual(environment.PATH, '/evil');
    assert.equal(environment.VELMORA_RESOLVING_ENVIRONMENT, undefined);
    assert.equal(environment.PWD, undefined);
  });
}

test('a shell that is too slow gets SIGHUP, then SIGKILL, and so do its children', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const file = join(home, 'pid');
  writeFileSync(file, '');
  // An ignored signal stays ignored after `exec`, so SIGHUP ends neither the shell nor `sleep`.
  const shell = shellOf(`trap '' HUP; echo $$ > ${file}; (trap '' HUP; exec sleep 60)`);
  const failed = assert.rejects(readLoginShellEnv({ shell, timeoutMs: 200 }), {
    message: 'timed out after 200 ms',
  });
  // The empty file gives 0, so this waits until the shell has written its process ID.
  const pid = await until('the shell', () => Number(readFileSync(file, 'utf8')));
  t.mock.timers.tick(200);
  await failed;
  t.mock.timers.tick(1000);
  await until('the end of the shell', () => {
    try {
      // Signal 0 only tests whether the process exists, and throws once it is gone.
      process.kill(pid, 0);
    } catch {
      return true;
    }
  });
});

test('a shell that prints without end is ended long before its timeout', async () => {
  await assert.rejects(readLoginShellEnv({ shell: shellOf('exec yes'), timeoutMs: 60_000 }), {
    message: 'no environment in 1048576 characters of output',
  });
});

test("if the user's shell fails, another one is read, and the log says so", async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  process.env.SHELL = shellOf('exit 3');
  // Which fallback is read depends on the shells installed, so both get a start-up file.
  writeFileSync(join(home, '.bash_profile'), 'export FROM_PROFILE=1\n');
  writeFileSync(join(home, '.zprofile'), 'export FROM_PROFILE=1\n');
  assert.equal((await loadLoginShellEnv())?.FROM_PROFILE, '1');
  const reason = `${process.env.SHELL}: the login shell exited (code 3) without an environment`;
  assert.match(
    warn.mock.calls[0]?.arguments[0],
    /^Read the login shell environment with \/bin\/(zsh|bash), as /,
  );
  assert.ok(warn.mock.calls[0]?.arguments[0].endsWith(reason));
});

test('after a timeout no further shell is tried', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  process.env.SHELL = shellOf('exec sleep 60');
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  // Runs at once up to its first wait, so the first shell's timer exists before the tick. With the
  // clock at 100 nothing is left of the budget, and the loop ends before a fallback.
  const loaded = loadLoginShellEnv(100);
  now = 100;
  t.mock.timers.tick(100);
  assert.equal(await loaded, undefined);
  // Reasons are joined with a semicolon, so a message without one names a single shell.
  assert.match(warn.mock.calls[0]?.arguments[0], /^Could not read [^;]*timed out after \d+ ms$/);
});
