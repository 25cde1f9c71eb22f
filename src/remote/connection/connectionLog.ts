import { atMostIn } from '../../util/rateLimits.ts';

/** Characters of the shortest secret that is redacted. A host chooses some of its tokens, and could choose "e". */
const MIN_SECRET_LENGTH = 8;
const MAX_LINES_A_MINUTE = 500;

/** The log of one connection, without secrets and with a limit on the number of lines. */
export class ConnectionLog {
  readonly #label: string;
  readonly #write: (line: string) => void;
  /** Secrets with the time at which each expires. A timer for each would keep an old connection in memory. */
  readonly #secrets = new Map<string, number>();
  readonly #mayWrite = atMostIn(60_000, MAX_LINES_A_MINUTE);
  #left = 0;

  constructor(label: string, write: (line: string) => void = () => {}) {
    this.#label = label;
    this.#write = write;
  }

  /** Redacts a secret from all later lines, until it has expired. */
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
