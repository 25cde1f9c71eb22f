import { atMostIn } from '../../util/rateLimits.ts';

/** A host chooses some of its tokens. Shorter ones would black out half of every line. */
const MIN_SECRET_LENGTH = 8;
const MAX_LINES_A_MINUTE = 500;

/** What one connection tells in the log: no secrets, and no more lines than are of use. */
export class ConnectionLog {
  readonly #label: string;
  readonly #write: (line: string) => void;
  /** Until when each is kept out. A timer would hold the connection and its pages after their end. */
  readonly #secrets = new Map<string, number>();
  readonly #mayWrite = atMostIn(60_000, MAX_LINES_A_MINUTE);
  #left = 0;

  constructor(label: string, write: (line: string) => void = () => {}) {
    this.#label = label;
    this.#write = write;
  }

  /** From now on the text is kept out, as long as it is of use to anybody. */
  hide(secret: string, lifeMs = Number.POSITIVE_INFINITY): void {
    if (secret.length >= MIN_SECRET_LENGTH) this.#secrets.set(secret, performance.now() + lifeMs);
  }

  redact(text: string): string {
    let redacted = text;
    for (const [secret, end] of this.#secrets) {
      if (performance.now() < end) redacted = redacted.replaceAll(secret, '<redacted>');
      else this.#secrets.delete(secret);
    }
    return redacted;
  }

  write(line: string): void {
    if (!this.#mayWrite()) {
      this.#left++;
      return;
    }
    const gap = this.#left > 0 ? `(${this.#left} lines left out) ` : '';
    this.#left = 0;
    this.#write(`[ssh ${this.#label}] ${gap}${this.redact(line)}`);
  }
}
