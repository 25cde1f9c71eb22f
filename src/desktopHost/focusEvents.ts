import type { DesktopHelper } from './helper/desktopHelper.ts';
import { textOf } from './helper/helperValues.ts';

const MAX_LOGGED_CHARS = 256;
/** The only field that is a boolean. All others are texts. */
const FLAG = 'restore_requested';

/** By event: the words in the log, each with the event's field that it shows. */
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

/** Logs each time the helper had to keep an agent's app from taking the focus. */
export function logFocusEvents(helper: DesktopHelper, log: (line: string) => void): void {
  for (const [name, fields] of Object.entries(FOCUS_EVENTS)) {
    helper.onEvent(name, (event) => {
      const words = Object.entries(fields).map(([word, field]) => {
        const value = event[field];
        return `${word}=${field === FLAG ? value === true : textOf(value).slice(0, MAX_LOGGED_CHARS)}`;
      });
      log(`[DesktopHost] ${name} ${words.join(' ')}`);
    });
  }
}
