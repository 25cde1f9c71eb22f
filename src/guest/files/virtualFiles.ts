/** Validates files that an agent makes up from bytes, and that never touch the disk. */
import { isRecord } from '../../util/isRecord.ts';
import { MAX_UPLOAD_FILE_COUNT } from './stagedUploads.ts';
import { scriptErr, type UploadRefusal } from './uploadResults.ts';

const MAX_VIRTUAL_UPLOAD_FILE_BYTES = 10 * 1024 * 1024;
const MAX_VIRTUAL_UPLOAD_TOTAL_BYTES = 25 * 1024 * 1024;
const MAX_TEXT_LENGTH = 255;

export interface VirtualUploadFile {
  name: string;
  mimeType: string;
  base64: string;
}

/** The validated files, or the reason why they are refused. */
export function validateVirtualUploadFiles(
  entries: readonly unknown[],
): VirtualUploadFile[] | UploadRefusal {
  try {
    return readFiles(entries);
  } catch (error) {
    return scriptErr((error as Error).message);
  }
}

function readFiles(entries: readonly unknown[]): VirtualUploadFile[] {
  if (entries.length > MAX_UPLOAD_FILE_COUNT) {
    throw new Error(
      `Cannot attach more than ${MAX_UPLOAD_FILE_COUNT} virtual files in one call (got ${entries.length})`,
    );
  }
  let totalBytes = 0;
  return entries.map((entry) => {
    const file = readFile(entry);
    const { name, base64 } = file;
    // The size is checked first, as the text may be of any length.
    const bytes = decodedSizeOf(base64);
    if (bytes > MAX_VIRTUAL_UPLOAD_FILE_BYTES) {
      throw new Error(
        `Virtual file "${name}" (${bytes} bytes) exceeds ${MAX_VIRTUAL_UPLOAD_FILE_BYTES}-byte limit`,
      );
    }
    if (!isBase64(base64)) throw invalid(name);
    totalBytes += bytes;
    if (totalBytes > MAX_VIRTUAL_UPLOAD_TOTAL_BYTES) {
      throw new Error(
        `Total virtual upload size (${totalBytes} bytes) exceeds ${MAX_VIRTUAL_UPLOAD_TOTAL_BYTES}-byte limit`,
      );
    }
    return file;
  });
}

const invalid = (name: string) => new Error(`Invalid virtual file "${name || 'unknown'}"`);

function readFile(entry: unknown): VirtualUploadFile {
  if (!isRecord(entry)) throw new Error('Invalid virtual file entry');
  const name = typeof entry.name === 'string' ? entry.name.trim() : '';
  const mimeType = (typeof entry.mimeType === 'string' && entry.mimeType) || OCTETS;
  const { base64 } = entry;
  const isNamed = name !== '' && name.length <= MAX_TEXT_LENGTH && !/[\0/\\]|^\.{1,2}$/.test(name);
  const isTyped = mimeType.length <= MAX_TEXT_LENGTH && !mimeType.includes('\0');
  if (!isNamed || !isTyped || typeof base64 !== 'string') throw invalid(name);
  return { name, mimeType, base64 };
}
const OCTETS = 'application/octet-stream';

const paddingOf = (base64: string) => (base64.endsWith('==') ? 2 : base64.endsWith('=') ? 1 : 0);

const decodedSizeOf = (base64: string) => Math.floor((base64.length * 3) / 4) - paddingOf(base64);

const isBase64 = (text: string) =>
  text.length % 4 === 0 && !/[^A-Za-z0-9+/]/.test(text.slice(0, text.length - paddingOf(text)));
