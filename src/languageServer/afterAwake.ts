const STEPS = 50;

/**
 * Like `setTimeout`, but for time that the computer is awake: on some systems a timer also counts its sleep,
 * and all that slept with it would be late. Returns what cancels the call.
 */
export function afterAwake(ms: number, run: () => void): () => void {
  let steps = STEPS;
  const timer = setInterval(() => {
    if (--steps > 0) return;
    clearInterval(timer);
    run();
  }, ms / STEPS).unref();
  return () => clearInterval(timer);
}
