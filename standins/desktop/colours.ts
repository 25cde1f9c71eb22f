import { readFileSync } from 'node:fs';

/** Frames of red, green and blue: for each colour a keyframe and three that follow. */
export const UNITS_PER_COLOUR = 4;

/** The H.264 access units of all three colours. */
export const colourUnits: readonly Buffer[] = readFileSync(
  new URL('colours.h264', import.meta.url),
  'latin1',
)
  .split(/(?=\0\0\0\x01[\x67\x41])/)
  .map((unit) => Buffer.from(unit, 'latin1'));
