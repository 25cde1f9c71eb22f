// Each limit is a function to call before every single action: it returns whether that action may still happen.

/** A rate limit for each second, counted from the first action on. */
export const atMostPerSecond = (limit: number) => atMostIn(1_000, limit);

/** A rate limit for each period of this many milliseconds. */
export function atMostIn(periodMs: number, limit: number): () => boolean {
  // Page scripts use this too, and the page may replace `performance` later.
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

/** A rate limit over a sliding second. `atMostPerSecond` can let twice as many through around its boundary. */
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

/** A rate limit that saves unused actions for a later burst, up to `burst` of them. */
export function tokenBucket(perSecond: number, burst: number): () => boolean {
  let tokens = burst;
  let countedAt = performance.now();
  return () => {
    const now = performance.now();
    tokens = Math.min(tokens + ((now - countedAt) * perSecond) / 1_000, burst);
    countedAt = now;
    if (tokens < 1) return false;
    tokens -= 1;
    return true;
  };
}
