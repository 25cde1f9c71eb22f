/** A unique text of lower-case letters and digits that page scripts can't guess. */
export const randomText = (): string =>
  Math.random().toString(36).slice(2) + Date.now().toString(36);
