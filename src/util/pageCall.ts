import { readFileSync } from 'node:fs';
import { getPageScriptPath } from './paths.ts';

const sources = new Map<string, string>();

/**
 * JavaScript source for `executeJavaScript` or `Runtime.evaluate`: one expression that calls the page script's `run`
 * with the arguments, and gives its result.
 */
export function pageCall(script: string, ...args: unknown[]): string {
  const list = args.map((arg) => JSON.stringify(arg)).join(', ');
  return `(() => {\n${sourceOf(script)}\nreturn page.run(${list});\n})()`;
}

/** Function source for `Runtime.callFunctionOn`: calls the page script's `run` with `this` and the arguments. */
export const pageFunction = (script: string): string =>
  `function () {\n${sourceOf(script)}\nreturn page.run(this, ...arguments);\n}`;

function sourceOf(script: string): string {
  const source = sources.get(script) ?? readFileSync(getPageScriptPath(script), 'utf8');
  sources.set(script, source);
  return source;
}
