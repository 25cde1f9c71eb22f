/** What a page waits for. The shell knows these names. */
interface Slot {
  question: number;
  answer?: { value: unknown };
  rounds: number;
}

/**
 * Lets a page wait for the shell without stopping: a page that stops loses all messages that frames of other
 * processes send it. The shell sets a breakpoint in the loop, and the engine evaluates the breakpoint's
 * condition in passing, which fills the slot.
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
