/** The smallest width and height of a viewport that callers can set, in DIP. */
export const MIN_VIEWPORT_DIMENSION = 1;
/** The largest width and height of a viewport that callers can set, in DIP. */
export const MAX_VIEWPORT_DIMENSION = 8192;
