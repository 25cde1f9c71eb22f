import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { test } from 'node:test';
import { describeStatus } from '../connection/hostTexts.ts';
import { type BootstrapParams, buildBootstrapScript } from './bootstrapScript.ts';
import { BOOTSTRAP_ERROR_CODES, discoveryFileNameFor } from './protocol.ts';

const VALID: BootstrapParams = {
  marker: '0123456789abcdef',
  version: '2.1',
  appDataDir: 'quorvane',
  discoveryFileName: discoveryFileNameFor('id'),
  lsArgs: ['--workspace_id', 'id', '-override_ide_version', '2.1', '--app_data_dir=quorvane'],
  artifacts: { x64: { url: '' }, arm64: {} },
  serverPath: "/home/o'neil/ls",
  lockTimeoutSec: 86400,
};
const replace = (version: string, pid: number) =>
  ({ kind: 'replace', server: { version, pid } }) as const;
const url = (text: string) => ({ x64: { url: 'https://a.example/x' }, arm64: { url: text } });

const REFUSED: [params: object, message: string][] = [
  [{ marker: '0123456789abcde' }, 'invalid marker'],
  [{ marker: '0123456789ABCDEF' }, 'invalid marker'],
  [{ version: '..' }, 'invalid version: ..'],
  [{ appDataDir: 'a/b' }, 'invalid appDataDir: a/b'],
  [{ discoveryFileName: 'ls_1.json' }, 'invalid discoveryFileName'],
  [{ artifacts: url('http://a.example/x') }, 'invalid arm64 artifact URL (https:// required)'],
  [{ artifacts: url('https://a.example/x y') }, 'invalid arm64 artifact URL (https:// required)'],
  [{ lsArgs: '--a' }, 'lsArgs must be an array'],
  [{ lsArgs: ['a\nb'] }, 'lsArgs must be strings without control characters'],
  [
    { lsArgs: ['--override_ide_version=2.1', '-override_ide_version', '2.0'] },
    '--override_ide_version must equal version',
  ],
  [{ lsArgs: ['--app_data_dir', 'other'] }, '--app_data_dir must equal appDataDir'],
  [{ lsArgs: ['--workspace_id=other'] }, 'discoveryFileName does not match --workspace_id'],
  [{ serverPath: 'bin/ls' }, 'invalid serverPath (an absolute path is required)'],
  [{ serverPath: `/${'x'.repeat(4096)}` }, 'invalid serverPath (an absolute path is required)'],
  [{ displace: replace('..', 0), attachOnly: true }, 'replace needs a full connect'],
  [{ displace: replace('..', 1) }, 'invalid replace version: ..'],
  [{ displace: replace('2.0', 2 ** 31) }, 'invalid replace pid: 2147483648'],
  [{ displace: { kind: 'takeOver', server: { host: 'a b', pid: 1 } } }, 'invalid takeOver host'],
  [{ lockTimeoutSec: 86401 }, 'invalid lockTimeoutSec: 86401'],
  [{ startTimeoutSec: 0 }, 'invalid startTimeoutSec: 0'],
  [{ heartbeatSec: 1.5 }, 'invalid heartbeatSec: 1.5'],
];

test('invalid parameters are refused with a reason', () => {
  buildBootstrapScript(VALID);
  for (const [params, message] of REFUSED) {
    const build = () => buildBootstrapScript({ ...VALID, ...params });
    assert.throws(build, { message: `buildBootstrapScript: ${message}` }, message);
  }
});

test("the script never contains the token among the server's arguments", () => {
  for (const args of [
    ['--csrf_token', 'abc'],
    ['-csrf_token=abc'],
    ['--csrf_token', '--csrf_token', 'abc'],
  ]) {
    const script = buildBootstrapScript({ ...VALID, lsArgs: ['--one', ...args, '--two'] });
    assert.match(script, /^ {2}vmr_tok='abc'$/m);
    assert.match(script, /^ {2}set -- '--one' '--two'$/m);
  }
});

test('the user gets a text for each error code and status that the script reports', () => {
  const script = buildBootstrapScript(VALID);
  const codes = [...script.matchAll(/vmr_fail ([A-Z_]+)/g)].map(([, code]) => code);
  assert.deepEqual(new Set(codes), new Set(BOOTSTRAP_ERROR_CODES));
  const statuses = [...script.matchAll(/vmr_emit STATUS (?:'(.+?)'|(\w+))/g)];
  assert.ok(statuses.length > 0);
  for (const [, words, word = words] of statuses)
    assert.ok(describeStatus(word ?? '', 'box'), word);
});

test('shellcheck finds no problem', { skip: !hasShellcheck() && 'shellcheck is missing' }, () => {
  const files = globSync(`${import.meta.dirname}/*.sh`);
  // The files use each other's variables, and `check && check || fail` is meant as it is.
  const perFile = ['--shell=sh', '--exclude=SC2154,SC2034,SC2015', ...files];
  assert.equal(spawnSync('shellcheck', perFile, { encoding: 'utf8' }).stdout, '');
  const variables = ['--shell=sh', '--include=SC2154,SC2034', '-'];
  const input = buildBootstrapScript(VALID);
  assert.equal(spawnSync('shellcheck', variables, { encoding: 'utf8', input }).stdout, '');
});

function hasShellcheck(): boolean {
  return spawnSync('shellcheck', ['--version']).status === 0;
}
