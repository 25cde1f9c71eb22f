/** Read single values of a helper program's messages, which may hold anything. */

const MAX_UINT32 = 2 ** 32 - 1;

export const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
export const someText = (value: unknown) => textOf(value) || undefined;
export const numberOf = (value: unknown) => (Number.isFinite(value) ? (value as number) : 0);

/** For ids and sizes in pixels, which the language server takes as unsigned 32-bit numbers only. */
export function uint32Of(value: unknown): number {
  const number = Math.trunc(numberOf(value));
  return number >= 0 && number <= MAX_UINT32 ? number : 0;
}
