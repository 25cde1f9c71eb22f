/** Longest delay of a timer: Node fires longer ones at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/** A timer that doesn't keep the process alive. */
export function after(ms: number, run: () => void): NodeJS.Timeout {
  return setTimeout(run, Math.min(Math.max(ms, 0), MAX_TIMER_MS)).unref();
}

/** Resolves after the delay, or as soon as the signal is aborted. */
export function sleep(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal.aborted) return resolve();
    const done = () => {
      clearTimeout(timer);
      signal.removeEventListener('abort', done);
      resolve();
    };
    const timer = setTimeout(done, Math.min(ms, MAX_TIMER_MS));
    signal.addEventListener('abort', done);
  });
}
