/** Phases of a start, in order. */
type Phase = 'process' | 'engine' | 'server' | 'page';

const ends = new Map<Phase, number>();

/** Notes the end of a phase. Only the first call counts, as further windows load pages, too. */
export function startupMark(phase: Phase): void {
  if (!ends.has(phase)) ends.set(phase, performance.now());
}

/** The duration of each phase and of the whole start, in milliseconds. */
export function startupPhases(): Record<Phase | 'all', number> {
  let before = 0;
  const phases = [...ends].map(([phase, end]) => {
    const took = end - before;
    before = end;
    return [phase, took];
  });
  return { ...Object.fromEntries(phases), all: before };
}
