/** Chromium's error code for an aborted load, mostly because a newer one has taken its place. */
export const ERR_ABORTED = -3;
