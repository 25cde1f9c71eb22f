/** Forgets the entry that was set longest ago when there are too many. */
export class NewestEntries<Value> {
  readonly #limit: number;
  readonly #entries = new Map<string, Value>();

  constructor(limit: number) {
    this.#limit = limit;
  }

  set(key: string, value: Value): void {
    this.#entries.delete(key);
    this.#entries.set(key, value);
    const [oldest = ''] = this.#entries.keys();
    if (this.#entries.size > this.#limit) this.#entries.delete(oldest);
  }
  get(key: string): Value | undefined {
    return this.#entries.get(key);
  }
  clear(): void {
    this.#entries.clear();
  }
}
