import { atMostIn } from '../../util/perSecond.ts';

/** A host chooses some of its tokens. Shorter ones would black out half of every line. */
const MIN_SECRET_LENGTH = 8;
const MAX_LINES_A_MINUTE = 500;

/** What one connection tells in the log: no secrets, and no more lines than are of use. */
export class ConnectionLog {
  readonly #label: string;
  readonly #write: (line: string) => void;
  readonly #secrets = new Set<string>();
  readonly #mayWrite = atMostIn(60_000, MAX_LINES_A_MINUTE);
  #left = 0;

  constructor(label: string, write: (line: string) => void = () => {}) {
    this.#label = label;
    this.#write = write;
  }

  /** From now on the text is kept out, as long as it is of use to anybody. */
  hide(secret: string, lifeMs?: number): void {
    if (secret.length < MIN_SECRET_LENGTH) return;
    this.#secrets.add(secret);
    if (lifeMs) setTimeout(() => this.#secrets.delete(secret), lifeMs).unref();
  }

  redact(text: string): string {
    let redacted = text;
    for (const secret of this.#secrets) redacted = redacted.replaceAll(secret, '<redacted>');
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
