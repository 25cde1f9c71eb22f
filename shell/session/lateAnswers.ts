interface Pending {
  answer?: unknown;
}

/**
 * Answers of the application that may take their time. A page can't stand still meanwhile, so it gets
 * a number instead and comes back with it.
 */
export class LateAnswers {
  #pending = new Map<number, Pending>();
  #lastId = 0;

  /** The answer, if it is given within this call. No answer is a number itself. */
  begin<T extends boolean | object | null>(ask: (answer: (value: T) => void) => void): T | number {
    const pending: Pending = {};
    ask((value) => {
      // Only the first one counts.
      if (!('answer' in pending)) pending.answer = value;
    });
    if ('answer' in pending) return pending.answer as T;
    this.#lastId += 1;
    this.#pending.set(this.#lastId, pending);
    return this.#lastId;
  }

  /** The answer that was still open, or its number again. */
  get(id: number): unknown {
    const pending = this.#pending.get(id);
    if (pending && !('answer' in pending)) return id;
    this.#pending.delete(id);
    return pending?.answer ?? null;
  }
}
