/** Gives a question to ask before each of many things: whether it may still happen in this second. */
export function atMostPerSecond(limit: number): () => boolean {
  // Also used in pages, which may change their globals later.
  const now = performance.now.bind(performance);
  let began = now();
  let count = 0;
  return () => {
    const time = now();
    if (time - began >= 1_000) {
      began = time;
      count = 0;
    }
    return ++count <= limit;
  };
}
