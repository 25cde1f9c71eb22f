/** Gives a question to ask before each of many things: whether it may still happen in this second. */
export const atMostPerSecond = (limit: number) => atMostIn(1_000, limit);

/** The same for any length of time. */
export function atMostIn(periodMs: number, limit: number): () => boolean {
  // Also used in pages, which may change their globals later.
  const now = performance.now.bind(performance);
  let began = now();
  let count = 0;
  return () => {
    const time = now();
    if (time - began >= periodMs) {
      began = time;
      count = 0;
    }
    return ++count <= limit;
  };
}
