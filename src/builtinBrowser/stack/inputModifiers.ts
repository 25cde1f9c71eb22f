/** The protocol's bits for the keys held during an input event. */
export const INPUT_MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 } as const;
const ALL_MODIFIERS = 15;

/** What a page sent as such bits, without any others. */
export const maskModifiers = (modifiers: unknown): number =>
  Number.isFinite(modifiers) ? (modifiers as number) & ALL_MODIFIERS : 0;

/** The names under which a page's contents take the same keys. */
export const modifierNames = (mask: number): ('alt' | 'control' | 'meta' | 'shift')[] =>
  (['alt', 'control', 'meta', 'shift'] as const).filter((_name, bit) => mask & (1 << bit));
