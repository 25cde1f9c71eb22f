/*
 * Times the code that handles input whose size a host or a user decides, and prints one line per
 * measurement. `bench` awaits its parts one after another, so that they don't compete for the
 * processor. All of them go through `measure`, which times the work itself unless the work returns
 * a number. The upload also reports how far the memory of the process grew.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ConnectionLog } from './connection/connectionLog.ts';
import { SshStderr } from './connection/sshStderr.ts';
import { uploadServer } from './connection/upload.ts';
import { classifySshFailure, sshConfigProblem } from './ssh/sshFailures.ts';
import { listSshConfigHosts } from './sshConfig/configHosts.ts';

const MEGABYTE = 2 ** 20;

/** Texts of 64 KiB on which bad regular expressions would take quadratic time. */
const HOSTILE = [
  'permission denied (a,',
  'x@',
  ': connection to ',
  'a line 1: ',
  ' ',
  '\n',
  'received disconnect from : too many',
  ': terminating, 1',
].map((piece) => piece.repeat(Math.ceil(2 ** 16 / piece.length)));

/** Measures hostile texts of a host, a long configuration and a big upload. */
export async function bench(): Promise<void> {
  await measure('remote: 64 KiB of hostile text through the failure patterns, worst of 8', () => {
    const times = HOSTILE.map((text) => {
      const start = performance.now();
      classifySshFailure(text, 255);
      sshConfigProblem(`bad owner or permissions on x\n${text}`);
      return performance.now() - start;
    });
    // Returned as a number, so `measure` prints the slowest text and not the sum of all eight.
    return Math.max(...times);
  });
  await measure('remote: 100 MB of standard error without a line feed', () => {
    const stderr = new SshStderr(new ConnectionLog('box'), (text) => text);
    const chunk = Buffer.alloc(2 ** 16, 'x');
    // Sends 1600 chunks of 64 KiB. As no line ever ends, a buffer that waited for a line feed
    // would grow to the full 100 MB.
    for (let sent = 0; sent < 100 * MEGABYTE; sent += chunk.length) stderr.append(chunk);
  });
  await benchConfig();
  await benchUpload();
}

async function benchConfig(): Promise<void> {
  const dir = mkdtempSync(join(tmpdir(), 'remote-bench-'));
  const configPath = join(dir, 'config');
  const section = 'Host a..b *.corp\n  HostName 10.0.0.1\n  User me\n\n';
  // A section has 48 characters, and `repeat` drops the fraction of 87381.33, so the file ends
  // with a whole section, 16 bytes short of 4 MiB.
  writeFileSync(configPath, section.repeat((4 * MEGABYTE) / section.length));
  await measure('remote: the hosts of a 4 MiB configuration', () =>
    listSshConfigHosts({ configPath, systemConfigPath: null }),
  );
  rmSync(dir, { recursive: true });
}

async function benchUpload(): Promise<void> {
  const size = 500 * MEGABYTE;
  const chunk = Buffer.alloc(MEGABYTE, 'language server ');
  let sent = 0;
  const body = new ReadableStream({
    // Runs when the stream wants more data, so the 500 chunks are made on demand and a slow reader
    // holds them back.
    pull: (controller) => {
      controller.enqueue(chunk);
      sent += chunk.length;
      if (sent >= size) controller.close();
    },
  });
  const sink = spawn('sh', ['-c', 'cat >/dev/null'], { stdio: ['pipe', 'ignore', 'ignore'] });
  const before = process.memoryUsage.rss();
  let most = before;
  // Samples the peak while the upload runs, as a reading at the end would miss memory that was
  // freed before.
  const watch = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 10);
  await measure('remote: an upload of 500 MB', async () => {
    // Serves the local stream for whatever address is asked, so no network is involved. A body can
    // be read only once, so this answers a single download.
    const fetch = async () => new Response(body);
    const { signal } = new AbortController();
    await uploadServer('https://downloads.example', sink.stdin, { fetch, signal });
    // Counts the time until the child has read everything, not just until the last write.
    await once(sink, 'exit');
  });
  clearInterval(watch);
  console.log(`remote: it took ${Math.round((most - before) / MEGABYTE)} MB of memory`);
}

/** Prints the time that the work took, or the time that it returns. */
async function measure(name: string, work: () => unknown): Promise<void> {
  const start = performance.now();
  const measured = await work();
  const time = typeof measured === 'number' ? measured : performance.now() - start;
  console.log(`${name}: ${time.toFixed(1)} ms`);
}
