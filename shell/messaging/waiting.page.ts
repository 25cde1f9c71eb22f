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
 *
 * The breakpoint of an earlier question may still exist, and Chromium reports each evaluation to the shell. Thousands
 * of reports would hold up the answer, so the loop passes the breakpoint less and less often.
 */
export function createWaiting() {
  const now = performance.now.bind(performance);
  // Apart from the loop: once Chromium has optimised that, it may miss a new breakpoint there until the wait is over.
  const pass = (slot: Slot) => {
    slot.rounds += 1;
  };
  return (question: number, limitMs: number): Slot['answer'] => {
    const slot: Slot = { question, rounds: 0 };
    const start = now();
    let next = 0;
    for (let waited = 0; !slot.answer && waited < limitMs; waited = now() - start) {
      if (waited < next) continue;
      pass(slot);
      next = waited * 1.1;
    }
    return slot.answer;
  };
}
