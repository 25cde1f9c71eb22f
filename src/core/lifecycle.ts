/** Where the application stands in its life. Both turn true once and never back. */
export const lifecycle = {
  /** The start-up is over: second launches and deep links may open windows. */
  hasStartedMainApplication: false,
  /** The quit sequence has begun. */
  isQuitting: false,
};
