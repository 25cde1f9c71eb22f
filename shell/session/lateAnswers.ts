interface Pending {
  answer?: unknown;
}

/**
 * Answers that the application may give later. A page can't be blocked meanwhile, so it gets a number and asks again
 * with it.
 */
export class LateAnswers {
  #pending = new Map<number, Pending>();
  #lastId = 0;

  /** Returns the answer if it is given synchronously, else a number for `get`. An answer is never a number. */
  begin<T extends boolean | object | null>(ask: (answer: (value: T) => void) => void): T | number {
    const pending: Pending = {};
    ask((value) => {
      // Only the first answer counts.
      if (!('answer' in pending)) pending.answer = value;
    });
    if ('answer' in pending) return pending.answer as T;
    this.#lastId += 1;
    this.#pending.set(this.#lastId, pending);
    return this.#lastId;
  }

  /** The answer, or the same number if it is still missing. */
  get(id: number): unknown {
    const pending = this.#pending.get(id);
    if (pending && !('answer' in pending)) return id;
    this.#pending.delete(id);
    return pending?.answer ?? null;
  }
}
