/*
 * Runs the replacement and restart with real processes in a temporary folder. `setUp` writes shell
 * scripts that stand for the old version and the update, and its `run` executes code in a child
 * Node process, whose end is what the restart script waits for. The program started afterwards
 * leaves a report in a `.ran` file, for which `restarted` polls.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { until } from '../../../test/until.ts';

const onLinux = { skip: process.platform !== 'linux' && 'replaces an AppImage' };

/** An executable that writes down its name, its arguments and its open files. */
const program = (name: string) =>
  `#!/bin/sh\n{ echo "${name} $*"; ls -l /proc/$$/fd | grep -c "$0.lock"; } > "$0.tmp"\nmv "$0.tmp" "$0.ran"\n`;

/** Creates a folder with the old version, which runs the code and ends. The folder's name needs quoting. */
function setUp(t: TestContext, padding = '') {
  const dir = mkdtempSync(join(tmpdir(), "it's a restart-"));
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  const executable = join(dir, 'Hub.AppImage');
  // A shell that evaluated this path would create a file `injected` in the working directory,
  // which the first test looks for.
  const update = join(dir, 'update $(touch injected)');
  writeFileSync(executable, program('old'), { mode: 0o755 });
  writeFileSync(`${executable}.lock`, '');
  // Written without an executable mode, so the update can only start if `layOutUpdate` sets the
  // mode of its copy.
  writeFileSync(update, program('new') + padding);
  const run = (code: string) => {
    const members = 'layOutUpdate, removeAbandonedUpdates, restartAfterQuit';
    const script = `const { ${members} } = await import(process.argv[1]);
      const [, , update, executable] = process.argv; ${code}`;
    // Resolved here, because code passed with `-e` has no file of its own from which a relative
    // path could start.
    const module = import.meta.resolve('./restartAfterQuit.ts');
    const node = [process.execPath, '--input-type=module', '-e', script];
    // Bash takes the first word as `$0`, which makes `$0.lock` the lock file, and runs the rest as
    // `"$@"`.
    const words = [executable, ...node, module, update, executable];
    // Keeps files open, as an AppImage's runtime does, and can write only 32 blocks into a file.
    const shell = 'ulimit -c 0; ulimit -f 32; exec 5<"$0.lock" 1023<&5; exec "$@"';
    return execFileSync('bash', ['-c', shell, ...words], { cwd: dir }).toString();
  };
  const restarted = async () => {
    // The program renames its finished report to this name, so a half-written one is never read.
    await until('the restart', () => existsSync(`${executable}.ran`));
    return readFileSync(`${executable}.ran`, 'utf8');
  };
  return { dir, run, restarted };
}

test(
  'the update replaces the old version, and inherits none of its open files',
  onLinux,
  async (t) => {
    const { dir, run, restarted } = setUp(t);
    run(
      `await layOutUpdate(update, executable); restartAfterQuit(executable, ['--switch', 'a "b" $c'])`,
    );
    // The 0 counts the descriptors still open on the lock file, of which `run` had opened 5 and
    // 1023.
    assert.equal(await restarted(), 'new --switch a "b" $c\n0\n');
    assert.ok(!readdirSync(dir).some((name) => /new$|^injected$/.test(name)));
  },
);

test("an update that can't be copied fails before the application quits", onLinux, async (t) => {
  const { dir, run, restarted } = setUp(t, 'x'.repeat(100_000));
  const tell = 'await layOutUpdate(update, executable).catch(({ code }) => console.log(code))';
  // `layOutUpdate` logs a line before it copies, hence the line break before the code. The 100,000
  // bytes of padding exceed the limit of 32 blocks.
  assert.match(run(`${tell}; restartAfterQuit(executable, [])`), /\nEFBIG\n$/);
  assert.equal(await restarted(), 'old \n0\n');
  assert.ok(!readdirSync(dir).some((name) => name.endsWith('new')));
});

test('an update replaces the old version completely or not at all', onLinux, async (t) => {
  const replace = `await layOutUpdate(update, executable, { replaceNow: true }).catch(() => {})`;
  for (const [padding, version] of [
    ['', 'new'],
    ['x'.repeat(100_000), 'old'],
  ]) {
    const { dir, run } = setUp(t, padding);
    run(replace);
    const executable = join(dir, 'Hub.AppImage');
    assert.match(readFileSync(executable, 'utf8'), new RegExp(`echo "${version} `));
    assert.equal(statSync(executable).mode & 0o777, 0o755);
    assert.ok(!readdirSync(dir).some((name) => name.endsWith('new')));
  }
});

test(
  'an abandoned copy of an update is removed, and one that is being made stays',
  onLinux,
  async (t) => {
    const { dir, run } = setUp(t);
    const names = ['Hub.AppImage.1.new', 'Hub.AppImage.2.new', 'Other.AppImage.1.new'];
    for (const name of names) writeFileSync(join(dir, name), 'half');
    // Dates two files to 1970, far beyond the limit of 600,000 ms. Only the first is removed,
    // since the third belongs to another executable.
    for (const name of [names[0], names[2]]) utimesSync(join(dir, name ?? ''), 0, 0);
    run('await removeAbandonedUpdates(executable)');
    assert.deepEqual(
      readdirSync(dir).filter((name) => name.endsWith('.new')),
      names.slice(1),
    );
  },
);
