/** Longer texts aren't dropped on a tab. */
export const MAX_DRAG_ITEM_LENGTH = 1024 ** 2;
