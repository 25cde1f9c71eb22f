import { StringDecoder } from 'node:string_decoder';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import type { ConnectionLog } from './connectionLog.ts';

/** Characters kept of the end of ssh's stderr, and of a line that isn't finished yet. */
const STDERR_TAIL_LENGTH = 2 ** 16;
const MAX_LOGGED_STDERR_LINES = 100;

/** Reads ssh's stderr: logs the first lines, and keeps the last ones to explain a failure. */
export class SshStderr {
  readonly #log: ConnectionLog;
  readonly #withUserPaths: (text: string) => string;
  readonly #decoder = new StringDecoder('utf8');
  /** The last whole lines, not yet redacted. */
  #rawTail = '';
  #partial = '';
  #linesLogged = 0;
  #linesNotLogged = 0;
  #sessionStarted = false;

  constructor(log: ConnectionLog, withUserPaths: (text: string) => string) {
    this.#log = log;
    this.#withUserPaths = withUserPaths;
  }

  /** Whether the host's script has printed something. Later lines on stderr aren't ssh's own. */
  get sessionStarted(): boolean {
    return this.#sessionStarted;
  }

  startSession(): void {
    this.#sessionStarted = true;
    this.#rawTail = '';
  }

  /** The last lines of ssh's stderr, redacted. */
  get tail(): string {
    const isFull = this.#rawTail.length >= STDERR_TAIL_LENGTH;
    // The first line may have been cut inside a secret, which couldn't be redacted then.
    const lines = isFull ? this.#rawTail.slice(this.#rawTail.indexOf('\n') + 1) : this.#rawTail;
    return this.#withUserPaths(this.#log.redact(lines));
  }

  append(data: Buffer): void {
    const text = this.#partial + this.#decoder.write(data);
    const end = text.lastIndexOf('\n') + 1;
    this.#addLines(text.slice(0, end));
    this.#partial = text.slice(end).slice(-STDERR_TAIL_LENGTH);
  }

  /** Takes in the unfinished last line, once ssh has exited. */
  flush(): void {
    const rest = this.#partial + this.#decoder.end();
    this.#partial = '';
    if (rest) this.#addLines(`${rest}\n`);
    if (this.#linesNotLogged)
      this.#log.write(`ssh: ${this.#linesNotLogged} more lines not logged.`);
    this.#linesNotLogged = 0;
  }

  #addLines(lines: string): void {
    if (!this.#sessionStarted) this.#logLines(lines);
    this.#rawTail = (this.#rawTail + lines).slice(-STDERR_TAIL_LENGTH);
  }

  #logLines(lines: string): void {
    let start = 0;
    while (start < lines.length && this.#linesLogged < MAX_LOGGED_STDERR_LINES) {
      const end = lines.indexOf('\n', start);
      const line = this.#log.redact(lines.slice(start, end).replace(/\r$/, ''));
      start = end + 1;
      if (!line.trim()) continue;
      this.#linesLogged++;
      this.#log.write(`ssh: ${sanitizeRemoteText(line)}`);
    }
    this.#linesNotLogged += lines.slice(start).split('\n').length - 1;
  }
}
