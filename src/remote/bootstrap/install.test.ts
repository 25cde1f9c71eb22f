import assert from 'node:assert/strict';
import { existsSync, readFileSync, utimesSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { resolve } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { remoteServerProgram } from '../../../standins/remoteServer/program.ts';
import { BootstrapRun, type BootstrapRunOptions, TOKEN } from '../../../test/bootstrapRun.ts';
import { ON_LINUX, RemoteHome } from '../../../test/remoteHome.ts';

const ARCH = process.arch === 'arm64' ? 'arm64' : 'x64';
const OTHER_MACHINE = ARCH === 'arm64' ? 62 : 183;
const ROOT = '.quorvane-hub-server';
const INSTALLED = `${ROOT}/bin/2.0-${ARCH}/language_server`;
const program = () => readFileSync(remoteServerProgram());

const releases = createServer((_, response) => response.end(program()));
before(() => new Promise<void>((resolve) => releases.listen(0, '127.0.0.1', resolve)));
after(() => releases.close());

/** Sets the download address in the script itself, since `buildBootstrapScript` accepts only https. */
function downloading(): BootstrapRunOptions {
  const { port } = releases.address() as AddressInfo;
  return {
    params: { serverPath: undefined },
    settings: { [`url_${ARCH}`]: `http://127.0.0.1:${port}/` },
  };
}

/** A download address at which no server listens. */
const REFUSED: BootstrapRunOptions = {
  params: { serverPath: undefined, artifacts: { [ARCH]: { url: 'https://127.0.0.1:1/' } } },
};
const REASON = 'curl exit code 7';

describe('an install', ON_LINUX, () => {
  for (const shell of [['dash'], ['bash'], ['mksh'], ['busybox', 'sh']]) {
    const skip = !existsSync(`/bin/${shell[0]}`) && `${shell[0]} is missing`;
    test(`by download, and an attach to its server, in ${shell[0]}`, { skip }, async () => {
      using home = new RemoteHome();
      const first = new BootstrapRun(home, { ...downloading(), shell: [...shell, '-s'] });
      const { discovery } = await first.next('ready');
      assert.deepEqual(first.statuses, ['checking', 'downloading', 'installed', 'starting']);
      const [features] = (await first.next('features')).features;
      assert.equal(features, 'ui-bootstrap');
      assert.equal(discovery.csrfToken, TOKEN);
      const commandLine = readFileSync(`/proc/${discovery.pid}/cmdline`, 'utf8');
      assert.ok(commandLine.startsWith(home.path(INSTALLED)) && !commandLine.includes(TOKEN));
      const second = new BootstrapRun(home, { shell: [...shell, '-s'] });
      assert.deepEqual((await second.next('ready')).discovery, discovery);
      assert.deepEqual(second.statuses, ['checking', 'attached']);
    });

    test(`by upload, in ${shell[0]}`, { skip }, async () => {
      using home = new RemoteHome();
      const run = new BootstrapRun(home, { ...REFUSED, shell: [...shell, '-s'] });
      const { arch, reason } = await run.next('needUpload');
      assert.deepEqual([arch, reason], [ARCH, REASON]);
      run.child.stdin.end(gzipSync(program()));
      await run.next('ready');
      assert.deepEqual(readFileSync(home.path(INSTALLED)), program());
    });
  }

  test('asks for an upload if the host can’t download safely', async () => {
    const nothing = 'neither curl nor wget is installed';
    const cases: [tools: string[], answer: string][] = [
      [['/bin/gzip'], nothing],
      [['/bin/gzip', '/usr/bin/wget'], 'wget exit code 4'],
      [['/bin/gzip', 'wget'], 'wget cannot enforce https (install curl)'],
      [[], `download failed: ${nothing} (an upload needs gzip)`],
    ];
    for (const [tools, answer] of cases) {
      using home = new RemoteHome();
      home.write('wget', '#!/bin/sh\nexec /bin/busybox wget "$@"', 0o755);
      home.bareTools(...tools.map((tool) => resolve(home.dir, tool)));
      const run = new BootstrapRun(home, { ...REFUSED, shell: ['/bin/sh', '-s'] });
      const request = run.next('needUpload').then(({ reason }) => reason);
      const failure = run.next('error').then(({ message }) => message);
      assert.equal(await Promise.any([request, failure]), answer);
    }
  });

  test('fails with a reason if the upload is no program', async () => {
    const cut = gzipSync(program()).subarray(0, -20);
    const uploads: [upload: Buffer | undefined, message: string][] = [
      [undefined, `download failed: ${REASON}`],
      [cut, 'upload failed: incomplete or corrupt'],
      [gzipSync('#!/bin/sh\n'), `upload failed: not a linux-${ARCH} executable`],
    ];
    for (const [upload, message] of uploads) {
      using home = new RemoteHome();
      const run = new BootstrapRun(home, REFUSED);
      await run.next('needUpload');
      run.child.stdin.end(upload);
      assert.deepEqual(await run.next('error'), { type: 'error', code: 'INSTALL_FAILED', message });
      await run.ended;
      assert.ok(!existsSync(home.path(`${ROOT}/install.lock.d`)));
    }
  });

  test('gives up an upload that stalls', async () => {
    using home = new RemoteHome();
    const params = { ...REFUSED.params, heartbeatSec: 1 };
    const run = new BootstrapRun(home, { params });
    await run.next('needUpload');
    run.child.stdin.write(gzipSync(program()).subarray(0, 100));
    assert.equal((await run.next('error')).message, 'upload failed: no data for 2 s');
  });

  test('replaces a program for another processor and keeps a good one', async () => {
    using home = new RemoteHome();
    const foreign = program();
    foreign[18] = OTHER_MACHINE;
    home.write(INSTALLED, foreign, 0o755);
    const run = new BootstrapRun(home, downloading());
    process.kill((await run.next('ready')).discovery.pid, 'SIGKILL');
    await run.next('serverGone');
    assert.equal(run.statuses[1], 'invalid binary removed');
    const next = new BootstrapRun(home, REFUSED);
    await next.next('ready');
    assert.deepEqual(next.statuses, ['checking', 'starting']);
  });

  test('removes all but the two latest old installs, and their logs', async () => {
    using home = new RemoteHome();
    for (const [age, version] of ['1.2', '1.1', '1.0'].entries()) {
      const name = `${ROOT}/bin/${version}-${ARCH}/language_server`;
      home.write(name, 'old');
      home.write(`${ROOT}/data/ls-${version}.log`, 'old');
      const time = Date.now() / 1000 - 1000 * (age + 1);
      utimesSync(home.path(`${ROOT}/bin/${version}-${ARCH}`), time, time);
    }
    await new BootstrapRun(home, downloading()).next('ready');
    const kept = ['1.2', '1.1', '1.0'].map((version) => [
      existsSync(home.path(`${ROOT}/bin/${version}-${ARCH}`)),
      existsSync(home.path(`${ROOT}/data/ls-${version}.log`)),
    ]);
    assert.deepEqual(kept, [
      [true, true],
      [false, false],
      [false, false],
    ]);
  });
});

test('a server program that the user names must be executable on the host', ON_LINUX, async () => {
  using home = new RemoteHome();
  home.write('script', '#!/bin/sh\n', 0o755);
  home.write('program', program(), 0o644);
  const cases: [name: string, problem: string][] = [
    ['missing', 'does not exist'],
    ['script', `is not a linux-${ARCH} executable`],
    ['program', 'is not executable'],
  ];
  for (const [name, problem] of cases) {
    const serverPath = home.path(name);
    const run = new BootstrapRun(home, { params: { serverPath } });
    assert.equal((await run.next('error')).message, `${serverPath} ${problem}`);
    await run.ended;
  }
});
