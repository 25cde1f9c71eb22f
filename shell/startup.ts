/** Milestones of a start, in this order: each ends the phase of its name. */
type Phase = 'process' | 'engine' | 'server' | 'page';

const ends = new Map<Phase, number>();

/** Only the first time counts: the first page that comes from a server is the one waited for. */
export function startupMark(phase: Phase): void {
  if (!ends.has(phase)) ends.set(phase, performance.now());
}

/** How long each phase of the start took, in milliseconds, and the start as a whole. */
export function startupPhases(): Record<Phase | 'all', number> {
  let before = 0;
  const phases = [...ends].map(([phase, end]) => {
    const took = end - before;
    before = end;
    return [phase, took];
  });
  return { ...Object.fromEntries(phases), all: before };
}
