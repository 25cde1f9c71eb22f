/** Limits for what is exchanged with remote viewers. Bytes are those of UTF-8. */
export const MAX_URL_BYTES = 8192;
export const MAX_SDP_BYTES = 65_536;
/** Pixels of each side of a screenshot. */
export const MAX_BLOB_DIMENSION_PX = 8192;
/** Bytes of a screenshot as a JPEG. */
export const MAX_BLOB_BYTES = 8 * 1024 ** 2;

/** Largest absolute value of a position, and of a wheel's delta. */
export const MAX_INPUT_COORD = 100_000;
/** The bit set of pressed mouse buttons with all five pressed. */
export const MAX_INPUT_BUTTONS = 0b1_1111;
/** The bit set of held modifier keys with all four held. */
export const MAX_INPUT_MODIFIERS = 0b1111;
/** Bytes of a key's name, and of the text that it types. */
export const MAX_INPUT_KEY_BYTES = 64;
/** Bytes of a text that a viewer types or pastes at once. */
export const MAX_INPUT_TEXT_BYTES = 65_536;
