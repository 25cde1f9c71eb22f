/*
 * Runs the wrapper setup against a temporary folder and checks its scripts, either by executing
 * them or by reading their text. The platform is an option rather than the real one, so the
 * Windows cases need no Windows, whereas the first two tests do need a working sh. All tests share
 * the folder, which is deleted after the last one.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { getNodeWrapperPaths, nodeWrapperScript, setupNodeWrapper } from './nodeWrapper.ts';

const userDataDir = mkdtempSync(join(tmpdir(), 'node wrapper-'));
after(() => rmSync(userDataDir, { recursive: true }));

test("the wrapper runs scripts with the application's executable, and is written only once", () => {
  const env: NodeJS.ProcessEnv = { PATH: '/usr/bin:/bin' };
  const options = { platform: 'linux', isPackaged: true, userDataDir, projectDir: '/x' } as const;
  setupNodeWrapper(env, options);
  const code = 'console.log(process.env.ELECTRON_RUN_AS_NODE, process.argv[1])';
  // The command is found through the folder that the setup has put into this env's PATH. With
  // `-e`, `process.argv[1]` is the first extra argument, so its quote also shows that `"$@"`
  // passes arguments on intact.
  const output = execFileSync('vmr-node', ['-e', code, "it's"], { env, encoding: 'utf8' });
  assert.equal(output, "1 it's\n");

  const wrapper = join(userDataDir, 'bin', 'vmr-node');
  // utimesSync takes seconds and mtimeMs is in milliseconds, so 1 becomes 1000. A second write
  // would set the current time.
  utimesSync(wrapper, 1, 1);
  setupNodeWrapper(env, options);
  assert.equal(statSync(wrapper).mtimeMs, 1000);
});

test("quotes in the wrapper's arguments are kept", () => {
  // With `-s`, sh reads the script from its input, and `last` becomes the script's own argument.
  // printf repeats its format for each word, which puts a bar after each.
  const output = execFileSync('sh', ['-s', 'last'], {
    input: nodeWrapperScript('/usr/bin/printf', '%s|', "it's", '$HOME "x"'),
    encoding: 'utf8',
  });
  assert.equal(output, 'it\'s|$HOME "x"|last|');
});

test('on Windows the PATH variable is found in any letter case', () => {
  const env: NodeJS.ProcessEnv = { Path: 'C:\\Windows' };
  const options = { platform: 'win32', isPackaged: false, userDataDir, projectDir: 'P' } as const;
  setupNodeWrapper(env, options);
  // A second key that differs only in case would leave two competing variables.
  assert.deepEqual(Object.keys(env), ['Path']);
  assert.ok(env.Path?.endsWith(';C:\\Windows'));
  const packaged = getNodeWrapperPaths('C:\\Windows', { ...options, isPackaged: true });
  assert.match(packaged.nodeWrapperPath ?? '', /vmr-node\.cmd$/);

  setupNodeWrapper({}, { ...options, isPackaged: true });
  const script = readFileSync(join(userDataDir, 'bin', 'vmr-node.cmd'), 'utf8');
  const [codePage, path] = [script.indexOf('chcp 65001'), script.indexOf(process.execPath)];
  assert.ok(codePage > 0 && codePage < path, 'the path is UTF-8');
});
