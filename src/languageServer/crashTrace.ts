/** Characters kept of the end of the server's error output. */
const MAX_STDERR_BUFFER = 100_000;

const CRASH_TRIGGER_PHRASES = [
  'panic:',
  'fatal error:',
  'unexpected fault address',
  'runtime:',
  'running BrackwellExitFunction',
  'panic serving',
];

/** All lines from the first one that announces a crash. Undefined without such a line. */
export function extractCrashStackTrace(stderr: string): string | undefined {
  const lines = stderr.split('\n');
  const first = lines.findIndex((line) =>
    CRASH_TRIGGER_PHRASES.some((phrase) => line.includes(phrase)),
  );
  return first < 0 ? undefined : lines.slice(first).join('\n');
}

/** Keeps the last chunks of a text that arrives in chunks. */
export class TextTail {
  readonly #chunks: string[] = [];
  #length = 0;

  append(chunk: string): void {
    this.#length += chunk.length;
    this.#chunks.push(chunk);
    while (this.#length > MAX_STDERR_BUFFER) this.#length -= this.#chunks.shift()?.length ?? 0;
  }

  toString(): string {
    return this.#chunks.join('');
  }
}
