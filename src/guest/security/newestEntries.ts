import { dropOldest } from '../../util/dropOldest.ts';

/** A map that drops the entry set longest ago when there are more than `limit`. */
export class NewestEntries<Value> extends Map<string, Value> {
  readonly #limit: number;

  constructor(limit: number) {
    super();
    this.#limit = limit;
  }

  override set(key: string, value: Value): this {
    this.delete(key);
    super.set(key, value);
    dropOldest(this, this.#limit);
    return this;
  }
}
