import type { Readable } from 'node:stream';

interface LineReader {
  maxLength: number;
  onLine: (line: string) => void;
  /** Called for the first line that is too long. Nothing more is read then. */
  onTooLong: () => void;
}

/** Reads a stream's text line by line, until the returned function is called. */
export function readLines(stream: Readable, { maxLength, onLine, onTooLong }: LineReader) {
  let partial = '';
  const read = (chunk: string) => {
    const lines = (partial + chunk).split('\n');
    partial = lines.pop() ?? '';
    for (const line of lines) {
      if (line.length > maxLength) return tooLong();
      onLine(line);
    }
    if (partial.length > maxLength) tooLong();
  };
  const stop = () => {
    stream.off('data', read);
    // The process that writes to the stream would block if its output weren't read.
    stream.resume();
  };
  const tooLong = () => {
    stop();
    onTooLong();
  };
  stream.setEncoding('utf8').on('data', read);
  return stop;
}
