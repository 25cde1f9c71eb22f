/*
 * Runs scripts in a Node process of their own, because they crash it or use up its file handles,
 * which would break the test run itself. `outputOf` puts the imports before the script and
 * collects what is printed, and each test compares that text.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';

const posix = { skip: process.platform === 'win32' && 'POSIX signals and limits', timeout: 30_000 };
const files = [
  './childProcesses.ts',
  '../languageServer/loginShellEnv.ts',
  '../passkeys/phone/bleScanner.ts',
];

/** Runs a script with these modules, and returns what it and its children have printed. */
function outputOf(code: string, fileHandles = 1024): Promise<string> {
  const program = `
    import { once } from 'node:events';
    import { openSync } from 'node:fs';
    import { spawn } from 'node:child_process';
    const modules = await Promise.all(process.argv.slice(1).map((file) => import(file)));
    const [{ endWithApplication, whySpawnFailed }, { readLoginShellEnv }, { readAdvert }] = modules;
    ${code}`;
  // After `-e` there is no script path in `process.argv`, so `slice(1)` gives exactly the URLs
  // that follow.
  const node = [process.execPath, '--input-type=module', '-e', program];
  const urls = files.map((file) => import.meta.resolve(file));
  // `exec` replaces the shell with Node, which keeps the lowered limit. The extra `sh` argument
  // below fills `$0`, so that `"$@"` starts with Node's path.
  const script = `ulimit -n ${fileHandles}; exec "$@"`;
  const stdio = ['ignore', 'pipe', 'ignore'] as const;
  return text(spawn('sh', ['-c', script, 'sh', ...node, ...urls], { stdio: [...stdio] }).stdout);
}

test(
  'an uncaught error also ends the children, and the process groups of those started with one',
  posix,
  async () => {
    // The output stays open until the last child has ended.
    const output = await outputOf(`
    const start = (script, detached) =>
      spawn('sh', ['-c', script], { detached, stdio: ['ignore', 'inherit', 'pipe'] });
    const child = start('echo alone; echo >&2; exec sleep 60', false);
    endWithApplication(child);
    const group = start('sleep 60 & echo group; echo >&2; wait', true);
    endWithApplication(group, 'SIGKILL', { group: true });
    await Promise.all([child, group].map(({ stderr }) => once(stderr, 'data')));
    setTimeout(() => { throw new Error('a crash') });`);
    // The children print in either order, hence the sorting, and the empty text follows the last
    // line break. A surviving `sleep 60` would hold the output open beyond the timeout of 30
    // seconds.
    assert.deepEqual(output.split('\n').sort(), ['', 'alone', 'group']);
  },
);

test(
  'without free file handles a child fails to start, and nothing else fails',
  posix,
  async () => {
    // The modules are loaded before the loop takes the remaining handles, so only the three spawns
    // meet the limit.
    const output = await outputOf(
      `try { for (;;) openSync('/dev/null'); } catch {}
    const tell = ({ code }) => console.log(code);
    await whySpawnFailed(spawn('true')).then(tell);
    await readLoginShellEnv({ shell: '/bin/sh', timeoutMs: 1000 }).catch(tell);
    await readAdvert(spawn('true'), Buffer.alloc(64)).catch(tell);`,
      64,
    );
    // One line for each call. An error that none of them caught would end the script early, and
    // lines would be missing.
    assert.equal(output, 'EMFILE\n'.repeat(3));
  },
);
