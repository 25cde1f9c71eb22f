/** Where the application stands in its life. */
export const lifecycle = {
  /** The start-up is over: second launches and deep links may open windows. Turns true once. */
  hasStartedMainApplication: false,
  /** The quit sequence has begun. Turns true once. */
  isQuitting: false,
  /** The start-up has failed: whoever has started the application hears of it by its exit code. */
  hasFailed: false,
  /** An installer starts the application again by itself, and must not meet it running. */
  isUpdating: false,
  /** The further arguments of the start that follows this run, if somebody wants one. */
  restartArguments: undefined as string[] | undefined,
};

/**
 * To be asked by whoever is about to open a local window or to take a deep link. True while the
 * application quits: it then starts again afterwards, with these arguments, and nobody is lost.
 */
export function restartsInstead(...args: readonly string[]): boolean {
  if (!lifecycle.isQuitting) return false;
  lifecycle.restartArguments = [...(lifecycle.restartArguments ?? []), ...args];
  return true;
}
