/** Single values of what a helper program says, which may be anything. */

const MAX_UINT32 = 2 ** 32 - 1;

export const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
export const someText = (value: unknown) => textOf(value) || undefined;
export const numberOf = (value: unknown) => (Number.isFinite(value) ? (value as number) : 0);

/** Ids and sizes in pixels: the server takes nothing else for them. */
export function wholeOf(value: unknown): number {
  const number = Math.trunc(numberOf(value));
  return number >= 0 && number <= MAX_UINT32 ? number : 0;
}
