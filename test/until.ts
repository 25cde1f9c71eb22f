const WAIT_MS = 20_000;
// The real timer, also if a test replaces the timers.
const { setTimeout } = globalThis;

/** Calls `question` until its answer is truthy, and returns that answer. Throws after `limitMs`. */
export async function until<T>(
  what: string,
  question: () => Promise<T> | T,
  { pauseMs = 5, limitMs = WAIT_MS } = {},
): Promise<NonNullable<Exclude<T, false>>> {
  const deadline = performance.now() + limitMs;
  while (performance.now() < deadline) {
    const answer = await question();
    if (answer) return answer as NonNullable<Exclude<T, false>>;
    await new Promise((resolve) => setTimeout(resolve, pauseMs));
  }
  throw new Error(`Waited in vain for ${what}`);
}
