import { readFileSync } from 'node:fs';

/** Red, green and blue: each a picture that stands alone, with its parameter sets, and three that follow. */
export const UNITS_PER_COLOUR = 4;

/** The pictures' H.264 access units. Those that follow are one slice each. */
export const colourUnits: readonly Buffer[] = readFileSync(
  new URL('colours.h264', import.meta.url),
  'latin1',
)
  .split(/(?=\0\0\0\x01[\x67\x41])/)
  .map((unit) => Buffer.from(unit, 'latin1'));
