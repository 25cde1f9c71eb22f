/*
 * Times the filter on short and very long URLs, to show whether the cost grows with the length
 * although only the beginning of a URL decides.
 */
import { shouldBlockRemoteRequest } from './hardening/requestFilter.ts';

const OWN = 'https://127.0.0.1:8443';
const RUNS = 100_000;

/** Measures the request filter, which runs for every request of an SSH window. */
export function bench(): void {
  const urls = {
    own: `${OWN}/assets/index.js`,
    public: 'https://docs.example/a',
    blocked: 'https://192.168.1.1/',
    'own, 2 MB long': `${OWN}/${'a'.repeat(2 ** 21)}`,
    'data, 2 MB long': `data:image/png;base64,${'a'.repeat(2 ** 21)}`,
  };
  for (const [name, url] of Object.entries(urls)) {
    const start = performance.now();
    for (let run = 0; run < RUNS; run++) shouldBlockRemoteRequest(url, OWN);
    // Milliseconds per run, times 1000: 50 ms for 100,000 runs are 0.5 µs.
    const microseconds = ((performance.now() - start) / RUNS) * 1000;
    console.log(`  ${name.padEnd(24)} ${microseconds.toFixed(2).padStart(7)} µs`);
  }
}
