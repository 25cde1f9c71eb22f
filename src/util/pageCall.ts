import { readFileSync } from 'node:fs';
import { getPageScriptPath } from './paths.ts';

const sources = new Map<string, string>();

/**
 * The code of one statement that runs the function `run` of a page script with the arguments, and has
 * its result as value.
 */
export function pageCall(script: string, ...args: unknown[]): string {
  const source = sources.get(script) ?? readFileSync(getPageScriptPath(script), 'utf8');
  sources.set(script, source);
  const list = args.map((arg) => JSON.stringify(arg)).join(', ');
  return `(() => {\n${source}\nreturn page.run(${list});\n})()`;
}
