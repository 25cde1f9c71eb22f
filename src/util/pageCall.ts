import { readFileSync } from 'node:fs';
import { getPageScriptPath } from './paths.ts';

const sources = new Map<string, string>();

/**
 * The code of one statement that runs the function `run` of a page script with the arguments, and has
 * its result as value.
 */
export function pageCall(script: string, ...args: unknown[]): string {
  const list = args.map((arg) => JSON.stringify(arg)).join(', ');
  return `(() => {\n${sourceOf(script)}\nreturn page.run(${list});\n})()`;
}

/** The text of a function that hands what it is called on to `run`, with its arguments. */
export const pageFunction = (script: string): string =>
  `function () {\n${sourceOf(script)}\nreturn page.run(this, ...arguments);\n}`;

function sourceOf(script: string): string {
  const source = sources.get(script) ?? readFileSync(getPageScriptPath(script), 'utf8');
  sources.set(script, source);
  return source;
}
