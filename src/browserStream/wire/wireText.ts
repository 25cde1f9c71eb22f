/**
 * Checks of texts that remote viewers send, and the clean-up of those sent to them. Lengths are in UTF-8
 * bytes.
 */
import { truncateUtf8, utf8Length } from '../../util/utf8.ts';

/** Whether a value is a text without control characters and lone surrogates. */
export const isControlFree = (value: unknown, maxBytes: number): value is string =>
  isWithin(value, maxBytes) && !/[\0-\x1f\x7f-\x9f]/.test(value);

/** Whether a value is a text without control characters and white space. */
export const isToken = (value: unknown, maxBytes: number, minBytes = 1): value is string =>
  isControlFree(value, maxBytes) && !/\s/.test(value) && utf8Length(value) >= minBytes;

export const isNulFree = (value: unknown, maxBytes: number): value is string =>
  isWithin(value, maxBytes) && !value.includes('\0');

/** Refuses long texts by their UTF-16 length first, which costs nothing. */
const isWithin = (value: unknown, maxBytes: number): value is string =>
  typeof value === 'string' &&
  value.length <= maxBytes &&
  value.isWellFormed() &&
  utf8Length(value) <= maxBytes;

/** Cuts a text to length, and removes control characters and lone surrogates. */
export const sanitizeControlFreeUtf8 = (text: string, maxBytes: number): string =>
  truncateUtf8(text, maxBytes).replace(/[\0-\x1f\x7f-\x9f\p{Surrogate}]/gu, '');

/** Cuts a text to length, and removes NUL and lone surrogates. Line breaks and tabs stay. */
export const sanitizeNulFreeUtf8 = (text: string, maxBytes: number): string =>
  truncateUtf8(text, maxBytes).replace(/[\0\p{Surrogate}]/gu, '');
