import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';

export const MAX_CONFIG_FILE_BYTES = 4 * 2 ** 20;
const READ_CHUNK_BYTES = 64 * 2 ** 10;

/** Opens a file. A named pipe doesn't block until a program writes to it. */
export const openConfigFile = (file: string, flags = 0) =>
  open(file, constants.O_RDONLY | constants.O_NONBLOCK | flags);

/** Reads a whole file, whatever size the file system reports. Undefined if it is too big. */
export async function readCapped(file: FileHandle): Promise<Buffer | undefined> {
  const chunk = Buffer.allocUnsafe(READ_CHUNK_BYTES);
  const chunks: Buffer[] = [];
  let size = 0;
  for (;;) {
    const { bytesRead } = await file.read(chunk, 0, chunk.length, size);
    if (bytesRead === 0) return Buffer.concat(chunks);
    size += bytesRead;
    if (size > MAX_CONFIG_FILE_BYTES) return undefined;
    chunks.push(Buffer.from(chunk.subarray(0, bytesRead)));
  }
}
