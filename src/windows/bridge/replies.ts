// Check replies and events before the page gets them. Malformed ones are replaced by the safest value.

const MAX_ACTIVE_AGENTS = 32;
const MAX_APP_NAME_CHARS = 256;
const PANE_REGISTRATIONS: readonly unknown[] = ['prompted', 'already-granted', 'skipped', 'failed'];

type Fields = Record<string, unknown>;
/**
 * A null or missing reply becomes an empty object, so destructuring it gives undefined fields
 * instead of throwing.
 */
const fieldsOf = (value: unknown) => (value ?? {}) as Fields;

export const isTrue = (value: unknown) => value === true;
/** Keeps a reply from the page. */
export const nothing = () => undefined;

export function actorIdsOf(reply: unknown): string[] {
  if (!Array.isArray(reply)) return [];
  // Filtering comes before the cut, so entries that aren't strings take no places: of 40 entries
  // with 10 numbers among them, all 30 strings are kept.
  return reply.filter((id) => typeof id === 'string').slice(0, MAX_ACTIVE_AGENTS);
}

export function previewOfferOf(reply: unknown): Fields {
  const { ok, error, sessionId, type, sdp } = fieldsOf(reply);
  // Turns a refusal into an exception: `{ ok: false, error: { code: 'BUSY', message: 'in use' } }`
  // throws "BUSY: in use". A reply without `ok` is no refusal and goes on to the next line.
  if (ok === false) throw new Error(`${fieldsOf(error).code}: ${fieldsOf(error).message}`);
  return { sessionId, type, sdp };
}

export function permissionsOf(reply: unknown): Record<string, boolean> {
  const { accessibility, screenRecording, screenRecordingNeedsRelaunch } = fieldsOf(reply);
  return {
    accessibility: accessibility === true,
    screenRecording: screenRecording === true,
    screenRecordingNeedsRelaunch: screenRecordingNeedsRelaunch === true,
  };
}

export function openSettingsResultOf(reply: unknown): Fields {
  const { registered, promptedThisSession, guide, appName } = fieldsOf(reply);
  // `includes` compares strictly, so a missing or unknown value counts as `failed`.
  return {
    registered: PANE_REGISTRATIONS.includes(registered) ? registered : 'failed',
    promptedThisSession: promptedThisSession === true,
    guide: guide === 'shown' ? 'shown' : 'unavailable',
    appName: typeof appName === 'string' ? appName.slice(0, MAX_APP_NAME_CHARS) : '',
  };
}
