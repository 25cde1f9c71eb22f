const LINE_FEED = 0x0a;
/** Buffers larger than this many bytes are freed after each line. */
const MAX_KEPT_BYTES = 2 ** 20;

export class LineTooLong extends Error {}

/** Splits a stream of bytes into lines, in linear time and with the memory of one line. */
export class SplitLines {
  readonly #maxBytes: number;
  /** Begins with the unfinished line, `#size` bytes long. The rest is spare room. */
  #buffer = Buffer.alloc(0);
  #size = 0;

  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes;
  }

  /**
   * The lines that the chunk completes, without their line feeds. Each shares one buffer, and is valid only until the
   * next one. Throws `LineTooLong` for more than `maxBytes` without a line feed.
   */
  *push(chunk: Buffer): Generator<Buffer> {
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      this.#append(chunk.subarray(start, end));
      start = end + 1;
      const line = this.#buffer.subarray(0, this.#size);
      this.#size = 0;
      yield line;
      if (this.#buffer.length > MAX_KEPT_BYTES) this.#buffer = Buffer.alloc(0);
    }
    this.#append(chunk.subarray(start));
  }

  #append(part: Buffer): void {
    const size = this.#size + part.length;
    if (size > this.#maxBytes) throw new LineTooLong();
    if (size > this.#buffer.length) {
      const grown = Buffer.allocUnsafe(Math.max(size, 2 * this.#buffer.length));
      this.#buffer.copy(grown, 0, 0, this.#size);
      this.#buffer = grown;
    }
    part.copy(this.#buffer, this.#size);
    this.#size = size;
  }
}
