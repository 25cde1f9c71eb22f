/*
 * Tests the way from the question to the download service up to the installed IDE, with a local
 * HTTP server and real archives. The home and temporary folders are redirected into a scratch
 * folder before the tested modules load, and are emptied before each test. A test assigns `answer`
 * to decide what the server replies, then runs the whole installation or one of its steps. To make
 * a system tool fail or misbehave, it puts a script of the same name first in `PATH`.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, before, beforeEach, mock, type TestContext, test } from 'node:test';

mock.method(console, 'log', () => {});
mock.method(console, 'warn', () => {});

// Set before the import, as the paths depend on the home and the temporary folder.
const dir = mkdtempSync(join(tmpdir(), 'ide-install-'));
const home = join(dir, 'home');
const temp = join(dir, 'temp');
Object.assign(process.env, { HOME: home, USERPROFILE: home, TMPDIR: temp });
/**
 * A static import would be evaluated before the assignment above, and `ideFolders.ts` computes its
 * data folders once, when it loads.
 */
const { downloadAndInstallIde, fetchIdeDownloadUrl, getPlatformKey } = await import(
  './downloadAndInstall.ts'
);
const { downloadFile } = await import('./downloadFile.ts');
const { extractIde } = await import('./extractIde.ts');
const { getIdeInstallPath, IDE_NEW_DATA_DIR, IDE_OLD_DATA_DIR } = await import('./ideFolders.ts');

/**
 * Writes a file that was last changed `ageMs` ago, as the copy compares these times. `utimesSync`
 * expects seconds, hence the division.
 */
const write = (path: string, text: string, ageMs = 0) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  const time = (Date.now() - ageMs) / 1000;
  utimesSync(path, time, time);
};
const read = (...path: string[]) => readFileSync(join(...path), 'utf8');

let answer: RequestListener;
/**
 * Looks up `answer` at each request, so a test can change the reply without a new server.
 */
const server = createServer((request, response) => answer(request, response));
let service: string;

before(async () => {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  service = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(() => {
  server.close();
  // Connections that are still open would otherwise keep the process alive.
  server.closeAllConnections();
  rmSync(dir, { recursive: true, force: true });
});
beforeEach(() => {
  for (const folder of [home, temp]) {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true });
  }
});

/** Makes an archive like those of the download service, with the given text as its program. */
function pack(tool: 'tar' | 'zip', top: string, text: string): string {
  const archive = join(temp, `${top}.${tool}`);
  write(join(temp, 'build', top, 'bin', 'ide'), text);
  // Both tools run in `build`, so the paths in the archive start with `top`, for example
  // `IDE.app/bin/ide`.
  const args = tool === 'tar' ? ['-czf', archive, top] : ['-qr', archive, top];
  execFileSync(tool, args, { cwd: join(temp, 'build') });
  rmSync(join(temp, 'build'), { recursive: true });
  return archive;
}

test('the download service is asked for the build of the platform', () => {
  const names = [
    getPlatformKey('darwin', 'x64'),
    getPlatformKey('darwin', 'arm64'),
    getPlatformKey('win32', 'x64'),
    getPlatformKey('linux', 'arm64'),
  ];
  assert.deepEqual(names, ['darwin', 'darwin-arm64', 'win32-x64-user', 'linux-arm64']);
});

test('the IDE is installed, and gets those files of the old data that are newer than its own', {
  skip: process.platform !== 'linux' && 'installs for Linux',
}, async (t) => {
  const archive = readFileSync(pack('tar', 'velmora-ide-1.2', 'the IDE'));
  // The archive is in memory by now. Emptying the folder means that whatever is found there later
  // was left by the installation.
  rmSync(temp, { recursive: true });
  mkdirSync(temp);
  write(join(IDE_OLD_DATA_DIR, 'settings.json'), 'old settings', 60_000);
  write(join(IDE_OLD_DATA_DIR, 'history', 'latest'), 'last words');
  // Like the sockets that editors leave behind, a FIFO can't be copied.
  execFileSync('mkfifo', [join(IDE_OLD_DATA_DIR, 'main.sock')]);
  write(join(IDE_NEW_DATA_DIR, 'settings.json'), 'chosen in the IDE');
  write(join(IDE_NEW_DATA_DIR, 'history', 'latest'), 'first copy', 60_000);
  answer = ({ url }, response) => {
    if (url === '/api/update/linux-x64/stable/latest' || url?.includes('linux-arm64')) {
      response.end(JSON.stringify({ url: `${service}/builds/latest` }));
    } else if (url === '/builds/latest') {
      // The relative address must be resolved against the current one, which gives
      // `/builds/ide.tar.gz`.
      response.writeHead(302, { location: 'ide.tar.gz' }).end();
    } else if (url === '/builds/ide.tar.gz') {
      response.end(archive);
    } else response.writeHead(404).end();
  };
  await downloadAndInstallIde(service);
  // The archive's top folder `velmora-ide-1.2` must be gone from the path.
  assert.equal(read(getIdeInstallPath(), 'bin', 'ide'), 'the IDE');
  assert.equal(read(IDE_NEW_DATA_DIR, 'settings.json'), 'chosen in the IDE');
  assert.equal(read(IDE_NEW_DATA_DIR, 'history', 'latest'), 'last words');
  assert.deepEqual(readdirSync(temp), []);

  // Now the download succeeds and unpacking fails, yet the temporary folder must be removed all
  // the same.
  pretend(t, 'tar', 'exit 1');
  await assert.rejects(downloadAndInstallIde(service));
  assert.deepEqual(readdirSync(temp), []);
});

test('the installation fails if the service refuses or has no such build', async () => {
  answer = (_request, response) => response.writeHead(503, 'Busy').end();
  const ask = () => fetchIdeDownloadUrl('linux-x64', service);
  await assert.rejects(ask, { message: 'Failed to fetch IDE download URL: 503 Busy' });
  answer = (_request, response) => response.end('{}');
  await assert.rejects(ask, {
    message: 'No download URL found in the auto-updater response for platform: linux-x64',
  });
});

test('a download follows four redirects, and leaves no incomplete file', async () => {
  const target = join(temp, 'downloads', 'file');
  answer = ({ url = '' }, response) => {
    // The path is the number of redirects still to come: `/4` leads over `/3`, `/2` and `/1` to
    // `/0`, which are the five requests allowed. `/5` would need a sixth.
    const left = Number(url.slice(1));
    if (left > 0) response.writeHead(302, { location: `${service}/${left - 1}` }).end('moved');
    else response.end('content');
  };
  await downloadFile(`${service}/4`, target);
  assert.equal(read(target), 'content');
  await assert.rejects(downloadFile(`${service}/5`, target), { message: 'Too many redirects' });

  answer = (_request, response) => response.writeHead(404, 'Not Found').end('sorry');
  await assert.rejects(downloadFile(service, target), { message: 'HTTP 404: Not Found' });

  answer = (_request, response) => {
    response.writeHead(200, { 'content-length': 100 });
    // Promises 100 bytes, sends four and then cuts the connection.
    response.write('half', () => response.destroy());
  };
  await assert.rejects(downloadFile(service, target), { code: 'ECONNRESET' });
  // The refused requests failed before the file was opened, so it still held the first download.
  // The broken transfer opened it and had to remove it.
  assert.equal(existsSync(target), false);
});

/** Replaces a command of the system by a script. */
function pretend(t: TestContext, tool: string, script: string): void {
  const path = join(dir, 'tools', tool);
  write(path, `#!/bin/sh\n${script}\n`);
  execFileSync('chmod', ['+x', path]);
  const { PATH } = process.env;
  // Child processes inherit this `PATH` and find the script before the real tool. It is restored
  // after the test, even a failed one, so that later tests get the real tool again.
  process.env.PATH = `${dirname(path)}:${PATH}`;
  t.after(() => {
    process.env.PATH = PATH;
    rmSync(path);
  });
}

test('an archive is unpacked even if "tar" prints megabytes of warnings', async (t) => {
  // Two million bytes exceed the 1 MiB of output that `execFile` accepts by default before it
  // kills the tool. The script never looks at its arguments, so no archive is needed.
  pretend(t, 'tar', 'yes warning | head -c 2000000 >&2');
  await extractIde('archive', join(home, 'ide'), 'linux');
});

test('a bundle for macOS replaces the old one, which stays if that fails', async (t) => {
  // The platform is passed explicitly below, so the steps for macOS also run on other systems, and
  // in a folder of the test.
  const installPath = join(home, 'Applications', 'Velmora IDE.app');
  await extractIde(pack('zip', 'IDE.app', 'first'), installPath, 'darwin');
  await extractIde(pack('zip', 'IDE.app', 'second'), installPath, 'darwin');
  assert.equal(read(installPath, 'bin', 'ide'), 'second');

  // The top folder lacks the `.app` ending by which the bundle is found.
  const empty = pack('zip', 'IDE', 'no bundle');
  await assert.rejects(extractIde(empty, installPath, 'darwin'), {
    message: 'No .app bundle found in the downloaded archive',
  });

  // Acts like a move that breaks off halfway: `$2` is the install path, where an incomplete folder
  // stays. It must be removed before the old bundle can be renamed back.
  pretend(t, 'mv', 'mkdir "$2"; echo half > "$2/half"; exit 1');
  await assert.rejects(extractIde(pack('zip', 'IDE.app', 'third'), installPath, 'darwin'));
  assert.equal(read(installPath, 'bin', 'ide'), 'second');
  // Neither the half bundle nor the `.old` one may remain.
  assert.deepEqual(readdirSync(dirname(installPath)), ['Velmora IDE.app']);
});

test('a broken archive installs nothing', async () => {
  const archive = join(temp, 'ide.tar.gz');
  // The compressed data ends after 100 bytes, so `tar` fails.
  writeFileSync(archive, readFileSync(pack('tar', 'ide', 'x'.repeat(10_000))).subarray(0, 100));
  const installPath = join(home, 'ide');
  await assert.rejects(extractIde(archive, installPath, 'linux'));
  // `unpack` creates this folder before it runs `tar`, so it has to remove it again.
  assert.equal(existsSync(installPath), false);
  await assert.rejects(extractIde(archive, installPath, 'freebsd'), {
    message: 'Unsupported platform: freebsd',
  });
});
