/** Texts that a remote viewer chooses. Lengths count UTF-8 bytes. */
import { truncateUtf8, utf8Length } from '../../util/utf8.ts';

/** Neither half of a character, nor a control character. */
export const isControlFree = (value: unknown, maxBytes: number): value is string =>
  isWithin(value, maxBytes) && !/[\0-\x1f\x7f-\x9f]/.test(value);

/** One word: nothing but visible characters. */
export const isToken = (value: unknown, maxBytes: number, minBytes = 1): value is string =>
  isControlFree(value, maxBytes) && !/\s/.test(value) && utf8Length(value) >= minBytes;

export const isNulFree = (value: unknown, maxBytes: number): value is string =>
  isWithin(value, maxBytes) && !value.includes('\0');

/** Long texts are refused before they are counted. */
const isWithin = (value: unknown, maxBytes: number): value is string =>
  typeof value === 'string' &&
  value.length <= maxBytes &&
  value.isWellFormed() &&
  utf8Length(value) <= maxBytes;

/** The longest beginning that fits, less what the other side would refuse. */
export const sanitizeControlFreeUtf8 = (text: string, maxBytes: number): string =>
  truncateUtf8(text, maxBytes).replace(/[\0-\x1f\x7f-\x9f\p{Surrogate}]/gu, '');

/** Lines and tabs stay. */
export const sanitizeNulFreeUtf8 = (text: string, maxBytes: number): string =>
  truncateUtf8(text, maxBytes).replace(/[\0\p{Surrogate}]/gu, '');
