import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { createWriteStream, renameSync, writeFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { afterAwake } from '../util/afterAwake.ts';
import { SIGN_IN_HOST } from '../util/services.ts';
import { extractCrashStackTrace, TextTail } from './crashTrace.ts';

/** Longest wait after the server's exit for the end of its output, which its own children may keep open. */
const OUTPUT_END_WAIT_MS = 500;
/** Characters after which a line without an end is cut, to bound the memory. */
const MAX_LINE_LENGTH = 1_048_576;
/** Characters after which the log file is renamed to `.old`, and a new one begun. */
const MAX_LOG_LENGTH = 50 * 1_048_576;

/** Pause after a failed write before the log file is opened again. */
const LOG_RETRY_MS = 10_000;

const PORT_PATTERN = /listening on \w+ port at (\d+) for HTTPS?\b/i;
const AUTH_URL_PATTERN = new RegExp(`https://${RegExp.escape(SIGN_IN_HOST)}/o/oauth2/auth\\S+`);
const OPEN_URL_PATTERN = /VELMORA_OPEN_URL: (\S+)/;

export function extractPort(line: string): number | undefined {
  const port = Number(PORT_PATTERN.exec(line)?.[1]);
  return port > 0 && port < 65_536 ? port : undefined;
}

export const extractAuthUrl = (line: string) => AUTH_URL_PATTERN.exec(line)?.[0];

/** The web page that a line of output asks to open in the system's browser. */
export function extractOpenUrl(line: string): string | undefined {
  const url = OPEN_URL_PATTERN.exec(line)?.[1];
  return url && /^https?:$/.test(URL.parse(url)?.protocol ?? '') ? url : undefined;
}

/** Splits text that arrives in chunks into lines, which end with LF, CR LF or a lone CR. */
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

  /** The last line, if it has no line end. */
  end(): string[] {
    return this.#rest ? [this.#rest] : [];
  }
}

function empty(path: string): void {
  try {
    writeFileSync(path, '');
  } catch {
    // Writing to the file later gives the same error, which is logged.
  }
}

function setAside(path: string): void {
  try {
    renameSync(path, `${path}.old`);
  } catch {
    // Without a rename, the old log is lost.
    empty(path);
  }
}

/**
 * Writes the server's output to a new log file, and calls `onLine` for each line. Resolves once the output has ended
 * after the server's exit, with the stack trace of a crash if there is one.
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
  let hasExited = false;
  let failedAt = 0;
  // Opened for appending, since a previous server may still write its last lines.
  const openLog = () =>
    createWriteStream(logPath, { flags: 'a' })
      .on('error', (error) => {
        failedAt = performance.now();
        console.error('Cannot write the language server log:', error);
      })
      // Until the disk has caught up, the server's output is paused, so that it doesn't fill the memory.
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
    // After a write error, such as a full disk, the log is opened again later.
    if (!log.writable && performance.now() - failedAt > LOG_RETRY_MS) log = openLog();
    const isBehind = log.writable && !log.write(text);
    if (isBehind && !hasExited) for (const output of outputs) output.pause();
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
  child.once('exit', () => {
    // The rest of the output is read even if the disk is slow, as it would be lost after the wait.
    hasExited = true;
    resume();
    afterAwake(OUTPUT_END_WAIT_MS, ended.resolve);
  });
  return ended.promise.then(() => {
    for (const output of outputs) output.removeAllListeners('data').resume().unref();
    log.end();
    return extractCrashStackTrace(stderrTail.toString());
  });
}
