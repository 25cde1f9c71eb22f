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

/** So many in any second, wherever that begins: `atMostPerSecond` can let twice as many through. */
export function atMostInAnySecond(limit: number): () => boolean {
  let times: number[] = [];
  return () => {
    const now = performance.now();
    times = times.filter((time) => now - time < 1_000);
    if (times.length >= limit) return false;
    times.push(now);
    return true;
  };
}

/** So many per second, and those that weren't used are saved for a later burst. */
export function tokenBucket(perSecond: number, burst: number): () => boolean {
  let saved = burst;
  let countedAt = performance.now();
  return () => {
    const now = performance.now();
    saved = Math.min(saved + ((now - countedAt) * perSecond) / 1_000, burst);
    countedAt = now;
    if (saved < 1) return false;
    saved -= 1;
    return true;
  };
}
