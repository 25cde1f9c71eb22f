/** The DevTools protocol's bits for the modifier keys of an input event. */
export const INPUT_MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 } as const;
const ALL_MODIFIERS = 15;

/** The modifier bits of a value that a page has sent. */
export const maskModifiers = (modifiers: unknown): number =>
  Number.isFinite(modifiers) ? (modifiers as number) & ALL_MODIFIERS : 0;

/** The modifiers of a bit set, by the names that `sendInputEvent` takes. */
export const modifierNames = (mask: number): ('alt' | 'control' | 'meta' | 'shift')[] =>
  (['alt', 'control', 'meta', 'shift'] as const).filter((_name, bit) => mask & (1 << bit));
