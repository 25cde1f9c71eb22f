export const COMPUTER_ACTUATOR_TYPE = 'computer';
export const COMPUTER_ACTUATOR_TYPE_VERSION = 1;

/** The highest level of app confinement that this layer passes on. */
export const HANDLER_CONFINEMENT_VERSION = 3;
/** Level of app confinement that input needs. */
export const FOREGROUND_CONFINEMENT_VERSION = 2;
/** Level of app confinement that background actions and scripts need. */
export const BACKGROUND_CONFINEMENT_VERSION = 3;

// Limits of the language server, to be changed with it: it refuses a whole result for one field.
export const MAX_TITLE_BYTES = 512;
export const MAX_FOCUSED_BYTES = 512;
export const MAX_VERSION_BYTES = 128;
export const DEFAULT_LONG_EDGE_PX = 1440;
export const MIN_LONG_EDGE_PX = 256;
export const MAX_LONG_EDGE_PX = 2048;
export const MAX_WAIT_MS = 5000;
export const MAX_SETTLE_MS = 5000;
export const MAX_ACTIONS = 20;
/** Code points of one text that is typed or set. */
export const MAX_TEXT_RUNES = 2000;
/** Lines of one scroll, on each axis. */
export const MAX_SCROLL_LINES = 20;
export const MAX_BROWSER_PAGES = 16;
export const MAX_APP_ID_BYTES = 256;
export const MAX_HOST_BYTES = 253;
export const MAX_URL_BYTES = 2048;
export const MAX_OFF_DISPLAY_BYTES = 1024;
export const MAX_AX_SNAPSHOT_BYTES = 32 * 1024;

/** Number of colours in which agents are shown. */
export const AGENT_COLOR_COUNT = 8;
export const MAX_ACTOR_LABEL_BYTES = 64;
export const MAX_APP_NAME_BYTES = 128;

/** A whole number within the bounds. `NaN` counts as 0. */
export function clamp(value: number, low: number, high: number): number {
  return Math.min(Math.max(Math.trunc(value) || 0, low), high);
}
