const STEPS = 50;

/**
 * Like `setTimeout`, but counts neither the computer's sleep nor times in which this process was blocked: whatever the
 * timeout waits for couldn't happen then either. Returns a function that cancels it.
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
