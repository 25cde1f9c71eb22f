/** Characters of a dragged text that can be dropped on a tab. Longer texts are left out. */
export const MAX_DRAG_ITEM_LENGTH = 1024 ** 2;
