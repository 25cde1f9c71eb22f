import { StringDecoder } from 'node:string_decoder';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import type { ConnectionLog } from './connectionLog.ts';

/** In characters, also for a line that hasn't ended. */
const STDERR_TAIL_LENGTH = 2 ** 16;
const MAX_LOGGED_STDERR_LINES = 100;

/** What ssh writes to its standard error: the first lines go to the log, the last are kept. */
export class SshStderr {
  readonly #log: ConnectionLog;
  readonly #withUserPaths: (text: string) => string;
  readonly #decoder = new StringDecoder('utf8');
  /** Whole lines, secrets included. */
  #rawTail = '';
  #partial = '';
  #linesLogged = 0;
  #linesNotLogged = 0;
  #sessionStarted = false;

  constructor(log: ConnectionLog, withUserPaths: (text: string) => string) {
    this.#log = log;
    this.#withUserPaths = withUserPaths;
  }

  /** Whether the host's script has spoken. What comes later is from the host's start-up files. */
  get sessionStarted(): boolean {
    return this.#sessionStarted;
  }

  startSession(): void {
    this.#sessionStarted = true;
    this.#rawTail = '';
  }

  get tail(): string {
    const isFull = this.#rawTail.length >= STDERR_TAIL_LENGTH;
    // The first line may have been cut within a secret, which nothing would recognise then.
    const lines = isFull ? this.#rawTail.slice(this.#rawTail.indexOf('\n') + 1) : this.#rawTail;
    return this.#withUserPaths(this.#log.redact(lines));
  }

  append(data: Buffer): void {
    const text = this.#partial + this.#decoder.write(data);
    const end = text.lastIndexOf('\n') + 1;
    this.#addLines(text.slice(0, end));
    this.#partial = text.slice(end).slice(-STDERR_TAIL_LENGTH);
  }

  /** Takes what ssh left unfinished for a line: it has ended. */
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
