/*
 * Describes a file input by its path and whether it takes folders.
 */
import { run as locate } from '../frames/frameOwner.page.ts';

export const run = (input: HTMLInputElement) => ({
  domPath: locate(input)?.domPath,
  takesFolder: input.webkitdirectory,
});
