/*
 * Checks the host listing and the line splitting on real files in a temporary home folder. Most
 * tests write configurations below `.ssh` and compare the names from `list`, which leaves out the
 * system's file unless a test passes one. The hooks stop the clock, so time passes only when a
 * test ticks it. Tests that replace functions of built-in modules sync the named exports twice,
 * after replacing and after restoring, or importers by name would miss the change.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import os, { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { listSshConfigHosts } from './configHosts.ts';
import { splitArgs } from './configLine.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'ssh-hosts-'));
  // A busy disk could otherwise outlast the time for reading.
  mock.timers.enable({ apis: ['setTimeout'] });
  // The walk's deadline is then 2000 and never comes, so only the mocked timer can end a listing
  // for lack of time.
  mock.method(performance, 'now', () => 0);
});
afterEach(() => {
  mock.reset();
  rmSync(home, { recursive: true });
});

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    const path = join(home, '.ssh', name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  }
}
const list = (systemConfigPath: string | null = null) =>
  listSshConfigHosts({ home, systemConfigPath });

test('a line is split into arguments as ssh does', () => {
  // A "#" starts a comment only at the beginning of an argument, so `a#b` stays whole. A backslash
  // is dropped before a quotation mark but kept in `C:\dir`, and before a blank it is dropped only
  // outside quotations. Empty quotation marks still make an argument.
  const lines: [line: string, args?: string[]][] = [
    [String.raw`a "b c" d\ e 'f"'g #h`, ['a', 'b c', 'd e', 'f"g']],
    [String.raw`a#b \"x C:\dir "\ " ""`, ['a#b', '"x', String.raw`C:\dir`, String.raw`\ `, '']],
    ['a "b', undefined],
  ];
  for (const [line, args] of lines) assert.deepEqual(splitArgs(line), args);
});

test('only names of single hosts are listed', async () => {
  // The unclosed quotation makes its whole line invalid, and the second `web1` adds nothing to the
  // set.
  write({
    config: `\uFEFFHost web1 web2 *.corp !old
Host me@box box:2222 undefined null "two words" -x
host=alpha\r
\t HOST  =  beta   web1 # comment \r
# Host gone
Host "open
HostName nowhere`,
  });
  assert.deepEqual(await list(), ['web1', 'web2', 'alpha', 'beta']);
});

test('included files are read if they apply to all hosts', async () => {
  // `relative` is found in `.ssh`, not beside `conf.d/a` that includes it. `config` includes
  // itself at depth 1, which isn't below its first depth of 0, so it isn't read again. `Host *`
  // lifts the condition that `Host dev` set, while `Match all` sets it again.
  write({
    config: `Include conf.d/* ~/.ssh/extra config
Include */config ~other/config missing
Host dev
  Include conditional
Host *
  Include conf.d/.hid*
Match all
  Include conditional
Host last`,
    'conf.d/b?': 'Host b',
    'conf.d/a': 'Include relative\nHost a',
    'conf.d/.hidden': 'Host hidden',
    relative: 'Host relative',
    extra: 'Host extra',
    conditional: 'Host never',
  });
  const system = join(home, 'ssh_config');
  writeFileSync(system, 'Include beside\nHost a system');
  writeFileSync(join(home, 'beside'), 'Host beside');
  const expected = 'relative a b extra dev hidden last beside system';
  assert.equal((await list(system)).join(' '), expected);
});

test('included files are read down to the fifth level, by the shortest chain of includes', async () => {
  const chain = Array.from({ length: 8 }, (_, level) => [
    `level${level}`,
    `Include level${level + 1}\nHost host${level}`,
  ]);
  const deepest = async () => (await list()).sort().at(-1);
  write({ config: 'Include level1', ...Object.fromEntries(chain) });
  // `config` has depth 0, so `level5` is read at depth 5, but its own `Include` is passed over.
  assert.equal(await deepest(), 'host5');
  write({ config: 'Include level1 level3' });
  // `level3` is first read at depth 3 through `level1`, then again at depth 1, which brings
  // `level7` to depth 5.
  assert.equal(await deepest(), 'host7');
});

test('no more than a thousand hosts are listed', async () => {
  const names = Array.from({ length: 1001 }, (_, index) => `host${index}`);
  write({ config: `Host ${names.join(' ')}\nInclude more`, more: 'Host more' });
  assert.deepEqual(await list(), names.slice(0, 1000));
});

test('pipes, folders and huge files are skipped without a delay', async () => {
  write({ config: 'Include pipe folder large\nHost found', 'folder/file': '' });
  execFileSync('mkfifo', [join(home, '.ssh', 'pipe')]);
  // The first line alone takes the file 11 bytes over the limit, and then not even that line
  // counts.
  write({ large: `Host large\n${'#'.repeat(4 * 2 ** 20)}` });
  assert.deepEqual(await list(), ['found']);
});

test('when a file system hangs, the hosts found so far are listed after two seconds', async (t) => {
  write({ config: 'Host found\nHost *\nInclude hung\nHost unread', hung: '' });
  const { realpath } = fs;
  const hung = Promise.withResolvers<void>();
  t.mock.method(fs, 'realpath', (path: string) => {
    if (!path.endsWith('hung')) return realpath(path);
    hung.resolve();
    return new Promise(() => {});
  });
  syncBuiltinESMExports();
  try {
    const listing = list();
    // Time may run out only once the walk is stuck, when `found` is already in the set.
    await hung.promise;
    mock.timers.tick(2000);
    assert.deepEqual(await listing, ['found']);
  } finally {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  }
});

test('a user without an account on the system has no hosts', async (t) => {
  t.mock.method(os, 'userInfo', () => {
    throw new Error('uv_os_get_passwd returned ENOENT');
  });
  syncBuiltinESMExports();
  try {
    // Without arguments the home folder comes from the account, and its failure ends the listing
    // before the system's file is read.
    assert.deepEqual(await listSshConfigHosts(), []);
  } finally {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  }
});
