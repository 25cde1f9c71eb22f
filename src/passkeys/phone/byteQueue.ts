/** A queue of bytes. Its buffer doubles when full, so appending many small pieces takes linear time. */
export class ByteQueue {
  #buffer = Buffer.alloc(1024);
  #start = 0;
  #end = 0;

  /** The bytes in the queue. Only valid until the next `append`. */
  get waiting(): Buffer {
    return this.#buffer.subarray(this.#start, this.#end);
  }

  append(bytes: Uint8Array): void {
    if (this.#end + bytes.length > this.#buffer.length) this.#makeRoom(bytes.length);
    this.#buffer.set(bytes, this.#end);
    this.#end += bytes.length;
  }

  skip(length: number): void {
    this.#start += length;
  }

  #makeRoom(length: number): void {
    const { waiting } = this;
    const needed = waiting.length + length;
    if (needed > this.#buffer.length / 2) this.#buffer = Buffer.alloc(2 * needed);
    this.#buffer.set(waiting);
    this.#start = 0;
    this.#end = waiting.length;
  }
}
