/** A question and its answer. The breakpoint's condition uses these names. */
interface Slot {
  question: number;
  answer?: { value: unknown };
  rounds: number;
}

/**
 * Lets a page wait for the shell in a loop, since a paused page loses messages of frames in other processes. The
 * shell sets a breakpoint in the loop. Chromium evaluates its condition without pausing, and the condition sets the
 * answer.
 */
export function createWaiting() {
  const now = performance.now.bind(performance);
  return (question: number, limitMs: number): Slot['answer'] => {
    const slot: Slot = { question, rounds: 0 };
    for (const end = now() + limitMs; !slot.answer && now() < end; ) {
      slot.rounds += 1;
    }
    return slot.answer;
  };
}
