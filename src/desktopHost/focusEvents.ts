import type { DesktopHelper } from './helper/desktopHelper.ts';
import { textOf } from './helper/helperValues.ts';

const MAX_TEXT = 256;
/** All others are texts. */
const FLAG = 'restore_requested';

/** What the log tells of an event, and the event's field for it. */
const FOCUS_EVENTS: Record<string, Record<string, string>> = {
  focus_restored: {
    reason: 'reason',
    app: 'app_id',
    restored: 'restored_bundle_id',
    restore_requested: FLAG,
  },
  activation_unexplained: {
    app: 'app_id',
    actor: 'actor_tag',
    restore_requested: FLAG,
    focus_guard: 'focus_guard',
    window: 'window',
    skip_reason: 'skip_reason',
  },
};

/** The helper keeps the agents' apps from taking the focus. The log shows how often it has to. */
export function logFocusEvents(helper: DesktopHelper, log: (line: string) => void): void {
  for (const [name, fields] of Object.entries(FOCUS_EVENTS)) {
    helper.onEvent(name, (event) => {
      const words = Object.entries(fields).map(([word, field]) => {
        const value = event[field];
        return `${word}=${field === FLAG ? value === true : textOf(value).slice(0, MAX_TEXT)}`;
      });
      log(`[DesktopHost] ${name} ${words.join(' ')}`);
    });
  }
}
