/** Electron keeps one `onBeforeRequest` listener per session: all modules that hold requests back share this. */
import type { Session } from 'electron';

const gatesOf = new WeakMap<Session, Set<Promise<unknown>>>();

/** Holds the session's requests back until the promise has settled. */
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
    // Even an idle listener slows every request down.
    gatesOf.delete(session);
    session.webRequest.onBeforeRequest(null);
  };
  gate.then(open, open);
}
