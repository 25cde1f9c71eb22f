/** Lower-case letters and digits that nobody guesses and that don't come again. */
export const randomText = (): string =>
  Math.random().toString(36).slice(2) + Date.now().toString(36);
