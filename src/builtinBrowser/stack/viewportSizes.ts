/** Bounds in DIP for the width and height that a caller may set for a page. */
export const MIN_VIEWPORT_DIMENSION = 1;
export const MAX_VIEWPORT_DIMENSION = 8192;
