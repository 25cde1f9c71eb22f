/** The engine's code for a load that was given up, mostly for a newer one that may have begun already. */
export const ERR_ABORTED = -3;
