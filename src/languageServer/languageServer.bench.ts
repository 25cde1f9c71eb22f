/*
 * Feeds large outputs to the shell search and to a language server host, and prints how long each
 * takes. The first part runs in memory alone. The second has a scripted server print a long log,
 * and meanwhile samples the event loop's delay and the memory of this process.
 */
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { ScriptedServer } from '../../standins/languageServer/scriptedServer.ts';
import { LanguageServerHost } from './host.ts';
import { ShellEnvSearch } from './loginShellEnv.ts';

const CHUNK = `${'x'.repeat(79)}\n`;
const LOG_MIB = 100;

/** Measures how long it takes to read much output of a login shell and of the language server. */
export async function bench(): Promise<void> {
  // With linear cost the second time is about four times the first.
  for (const mib of [1, 4]) {
    const ms = searchFor(mib);
    console.log(`login shell: ${mib} MiB of output in 80-byte chunks: ${ms.toFixed(1)} ms`);
  }
  await followLog();
}

function searchFor(mib: number): number {
  const search = new ShellEnvSearch();
  const start = performance.now();
  // No chunk completes a delimiter, so nothing is parsed: for 1 MiB this times 13,108 appends and
  // searches for the delimiter.
  while (search.length < mib * 2 ** 20) search.push(CHUNK);
  return performance.now() - start;
}

async function followLog(): Promise<void> {
  using server = new ScriptedServer();
  Object.assign(process.env, server.env);
  const finished = Promise.withResolvers<string>();
  const host = new LanguageServerHost({
    app: {
      version: '1.0.0',
      isPackaged: false,
      resourcesDir: server.dir,
      projectDir: server.dir,
      userDataDir: server.dir,
      appDataDirName: 'quorvane-dev',
      lsLogPath: join(server.dir, 'language_server.log'),
    },
    lsBinary: server.env.PARLUNE_LANGUAGE_SERVER_BIN ?? '',
    openUrl: finished.resolve,
  });
  await host.startAndMonitorLanguageServer(0, 'token', { headless: false });

  const delay = monitorEventLoopDelay({ resolution: 1 });
  const memoryBefore = process.memoryUsage.rss();
  let peak = memoryBefore;
  // Misses peaks between two samples, and those that pass while the main loop is held up.
  const watch = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage.rss());
  }, 20);
  delay.enable();
  const start = performance.now();
  await server.command({ do: 'print', line: CHUNK.repeat(800).trim(), megabytes: LOG_MIB });
  // Printed after the log, so its arrival at `openUrl` marks the end of the reading.
  await server.command({ do: 'print', line: 'VELMORA_OPEN_URL: https://end.example' });
  await finished.promise;
  const ms = performance.now() - start;
  delay.disable();
  clearInterval(watch);
  await host.killLanguageServer();

  // The histogram counts in nanoseconds.
  const worst = delay.max / 1e6;
  const growth = (peak - memoryBefore) / 2 ** 20;
  console.log(
    `server log: ${LOG_MIB} MiB of lines: ${ms.toFixed(0)} ms, main loop held up for ${worst.toFixed(0)} ms at most, ${growth.toFixed(0)} MiB more memory`,
  );
}
