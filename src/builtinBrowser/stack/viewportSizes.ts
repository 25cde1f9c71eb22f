/** Sides of a size that a caller may give a page. */
export const MIN_VIEWPORT_DIMENSION = 1;
export const MAX_VIEWPORT_DIMENSION = 8192;
