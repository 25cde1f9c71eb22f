/** What the model reads when a request is refused or cut short. Each text begins with its code. */
export const ERR_TEXT = {
  USER_TAKEOVER:
    'USER_TAKEOVER: the user took control of the Mac (real mouse/keyboard input or the Stop button). Stop now and return control to the parent agent; do not retry until the user resumes.',
  USER_STOP:
    'USER_STOP: the user pressed Stop in VMR. Stop now and return control to the parent agent; do not retry until the user resumes.',
  GEOMETRY_CHANGED:
    'GEOMETRY_CHANGED: the display changed since your last screenshot; take a new screenshot before acting.',
  ABANDONED:
    'ACTION_FAILED: the language server abandoned this request (cancelled, timed out, disconnected or superseded); remaining actions were not run.',
  TARGET_CHANGED_LOCKED:
    'TARGET_CHANGED: that input would reach an app this batch does not hold (another agent may be working in it); call focus_app on the app you need first, then take a fresh screenshot.',
  AGENT_STOPPED:
    'AGENT_STOPPED: the user stopped this agent in VMR. Stop now and return control to the parent agent; other agents may continue.',
  AGENT_PAUSED:
    "AGENT_PAUSED: the user took over this agent's app in the VMR Hub. Stop now and return control to the parent agent; you can be re-invoked after the user hands it back.",
  POINTER_BUSY:
    'POINTER_BUSY: another computer subagent is using the mouse and keyboard. Do this step with background actions (bind_app, ax_snapshot, ax_*) if they can do it; otherwise stop and report back to the parent agent instead of retrying.',
} as const;

/**
 * Has the same form as the texts above, so `codeOf` yields `INTERRUPTED` for it.
 */
export const SCRIPT_ENDED = 'INTERRUPTED: the script ended';

/**
 * Takes what stands before the first colon: `USER_STOP: the user pressed Stop` gives `USER_STOP`.
 * The text must hold a colon, because without one `indexOf` gives -1 and `slice` merely drops the
 * last character.
 */
export const codeOf = (text: string) => text.slice(0, text.indexOf(':'));

/** Turns a text that begins with its code into a fault for the script runner. */
export const faultOf = (message: string) => ({ code: codeOf(message), message });

/** The fields of a failed result or action. */
export function failure(error: string, errorCode = codeOf(error)) {
  // The text is kept whole, with its code still in front. An `errorCode` that is passed wins over
  // the text, which then needs no code of its own.
  return { ok: false, errorCode, error };
}

/**
 * `what` must end in a verb that takes the version: level 1, need 2 and "the page policy needs"
 * read "enforces app-confinement v1, but the page policy needs v2". It comes after the first
 * colon, so it can't disturb the code.
 */
export function confinementOutdated(level: number, need: number, what: string): string {
  return `CONFINEMENT_OUTDATED: the VMR Hub desktop helper enforces app-confinement v${level}, but ${what} v${need}; update the client (VMR Hub and its desktop helper), then retry. Report this to the parent agent.`;
}
