import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { createWriteStream, renameSync, writeFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { SIGN_IN_HOST } from '../util/services.ts';
import { extractCrashStackTrace, TextTail } from './crashTrace.ts';

/** A process that the server left behind may hold its outputs open for ever. */
const OUTPUT_END_WAIT_MS = 500;
/** What never ends is cut, or it would fill the memory. */
const MAX_LINE_LENGTH = 1_048_576;
/** A server runs for weeks. Its log then begins anew, and the part before stays beside it. */
const MAX_LOG_LENGTH = 50 * 1_048_576;

/** How long after a failed write the log is opened again. */
const LOG_RETRY_MS = 10_000;

const PORT_PATTERN = /listening on \w+ port at (\d+) for HTTPS?\b/i;
const AUTH_URL_PATTERN = new RegExp(`https://${RegExp.escape(SIGN_IN_HOST)}/o/oauth2/auth\\S+`);
const OPEN_URL_PATTERN = /VELMORA_OPEN_URL: (\S+)/;

export function extractPort(line: string): number | undefined {
  const port = Number(PORT_PATTERN.exec(line)?.[1]);
  return port > 0 && port < 65_536 ? port : undefined;
}

export const extractAuthUrl = (line: string) => AUTH_URL_PATTERN.exec(line)?.[0];

/** The web address that the server wants opened in the system's browser. */
export function extractOpenUrl(line: string): string | undefined {
  const url = OPEN_URL_PATTERN.exec(line)?.[1];
  return url && /^https?:$/.test(URL.parse(url)?.protocol ?? '') ? url : undefined;
}

/** Cuts text that arrives in chunks into lines, ended by LF, CR LF or a lone CR. */
export class LineSplitter {
  #rest = '';
  #endedInCr = false;

  /** The lines that the chunk completes. */
  push(chunk: string): string[] {
    const text = this.#endedInCr && chunk.startsWith('\n') ? chunk.slice(1) : chunk;
    this.#endedInCr = chunk.endsWith('\r');
    const lines = text.split(/\r\n?|\n/);
    lines[0] = this.#rest + lines[0];
    this.#rest = lines.pop() ?? '';
    if (this.#rest.length > MAX_LINE_LENGTH) {
      lines.push(this.#rest);
      this.#rest = '';
    }
    return lines;
  }

  /** The last line, when nothing ended it. */
  end(): string[] {
    return this.#rest ? [this.#rest] : [];
  }
}

function empty(path: string): void {
  try {
    writeFileSync(path, '');
  } catch {
    // The stream that writes to it reports the error.
  }
}

function setAside(path: string): void {
  try {
    renameSync(path, `${path}.old`);
  } catch {
    // Then what it holds is lost.
    empty(path);
  }
}

/**
 * Writes every line that the server prints to a log file, emptied first, and hands it to `onLine`.
 * Resolves after the server's exit, when its output has ended, with the crash trace if there is one.
 */
export function followOutput(
  child: ChildProcessWithoutNullStreams,
  logPath: string,
  onLine: (line: string) => void,
): Promise<string | undefined> {
  const stderrTail = new TextTail();
  const outputs = [child.stdout, child.stderr] as Socket[];
  const resume = () => {
    for (const output of outputs) output.resume();
  };
  let failedAt = 0;
  // Late lines of the server before may still come. Appended, they leave no gap in the emptied file.
  const openLog = () =>
    createWriteStream(logPath, { flags: 'a' })
      .on('error', (error) => {
        failedAt = performance.now();
        console.error('Cannot write the language server log:', error);
      })
      // A server that prints faster than the disk takes it has to wait, or the lines pile up here.
      .on('drain', resume)
      .on('close', resume);
  empty(logPath);
  let log = openLog();
  let logLength = 0;

  const take = (lines: string[]) => {
    if (!lines.length) return;
    const text = `${lines.join('\n')}\n`;
    logLength += text.length;
    if (logLength > MAX_LOG_LENGTH && log.writable) {
      log.end();
      setAside(logPath);
      log = openLog();
      logLength = text.length;
    }
    // A disk is seldom full for as long as a server runs.
    if (!log.writable && performance.now() - failedAt > LOG_RETRY_MS) log = openLog();
    const isBehind = log.writable && !log.write(text);
    if (isBehind) for (const output of outputs) output.pause();
    for (const line of lines) onLine(line);
  };
  child.stderr.setEncoding('utf8').on('data', (chunk: string) => stderrTail.append(chunk));
  for (const output of outputs) {
    const lines = new LineSplitter();
    output.setEncoding('utf8').on('data', (chunk: string) => take(lines.push(chunk)));
    output.on('end', () => take(lines.end()));
  }

  const ended = Promise.withResolvers<void>();
  child.once('close', ended.resolve);
  child.once('exit', () => setTimeout(ended.resolve, OUTPUT_END_WAIT_MS).unref());
  return ended.promise.then(() => {
    for (const output of outputs) output.removeAllListeners('data').resume().unref();
    log.end();
    return extractCrashStackTrace(stderrTail.toString());
  });
}
