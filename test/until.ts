const WAIT_MS = 20_000;
// Taken before a test replaces the timers.
const { setTimeout } = globalThis;

/** Waits until the question has an answer that is neither false nor nothing, and gives that answer. */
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
