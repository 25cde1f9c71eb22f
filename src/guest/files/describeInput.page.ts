import { run as locate } from '../frames/frameOwner.page.ts';

/** What the agent needs to know of a file input to give it files. */
export const run = (input: HTMLInputElement) => ({
  domPath: locate(input)?.domPath,
  takesFolder: input.webkitdirectory,
});
