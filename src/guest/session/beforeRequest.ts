/** A session has one hook that sees requests before they leave: all who hold them join here. */
import type { Session } from 'electron';

const gatesOf = new WeakMap<Session, Set<Promise<unknown>>>();

/** Keeps the session's requests waiting until the gate has settled. */
export function holdRequestsUntil(session: Session, gate: Promise<unknown>): void {
  const known = gatesOf.get(session);
  const gates = known ?? new Set();
  gates.add(gate);
  if (!known) {
    gatesOf.set(session, gates);
    session.webRequest.onBeforeRequest((_details, answer) => {
      void Promise.allSettled(gates).then(() => answer({}));
    });
  }
  const open = () => {
    gates.delete(gate);
    if (gates.size > 0) return;
    // An idle hook would cost every request its time.
    gatesOf.delete(session);
    session.webRequest.onBeforeRequest(null);
  };
  gate.then(open, open);
}
