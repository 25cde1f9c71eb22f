/** The phase in which the application is, from its start to its quit. */
export const lifecycle = {
  /** The start-up is over, so second launches and deep links may open windows. Never turns false again. */
  hasStartedMainApplication: false,
  /** The quit sequence has begun. Never turns false again. */
  isQuitting: false,
  /** The start-up or a step of the quit has failed, which the exit code tells. */
  hasFailed: false,
  /** An installer runs, which starts the application again by itself. */
  isUpdating: false,
  /** Further arguments for the start that follows the quit; undefined if none is to follow. */
  restartArguments: undefined as string[] | undefined,
};

/**
 * Call this before a local window opens or a deep link is handled. While the application quits, this returns true,
 * and has the application start again after the quit, with these arguments.
 */
export function restartsInstead(...args: readonly string[]): boolean {
  if (!lifecycle.isQuitting) return false;
  lifecycle.restartArguments = [...(lifecycle.restartArguments ?? []), ...args];
  return true;
}
