/** Bounds of what comes from a remote viewer or goes to it. Bytes are those of UTF-8. */
export const MAX_URL_BYTES = 8192;
export const MAX_SDP_BYTES = 65_536;
/** Each side of a frame. */
export const MAX_BLOB_DIMENSION_PX = 8192;
export const MAX_BLOB_BYTES = 8 * 1024 ** 2;

/** The absolute value of points and of wheel steps. */
export const MAX_INPUT_COORD = 100_000;
/** All bits of the sets of pressed buttons and of held modifier keys. */
export const MAX_INPUT_BUTTONS = 0b1_1111;
export const MAX_INPUT_MODIFIERS = 0b1111;
export const MAX_INPUT_KEY_BYTES = 64;
/** What is typed or pasted at once. */
export const MAX_INPUT_TEXT_BYTES = 65_536;
