import { randomUUID } from 'node:crypto';
import { plainSource } from './plainSource.ts';

/** Marks the shell's questions among a page's own dialogs. */
export const SECRET = randomUUID();
/** Names the shell's world in a page, and the function it reports by. */
export const WORLD = `shell-${randomUUID()}`;
export const REPORT = `report${SECRET.replaceAll('-', '')}`;

/** The source of a page script whose one function is called with the given arguments. */
export function pageScript(file: string, name: string, ...args: unknown[]): string {
  const source = plainSource(new URL(file, import.meta.url));
  return `(() => {${source}\n${name}(${args.map((arg) => JSON.stringify(arg)).join(',')})})()\n//# sourceURL=shell-internal:${name}`;
}
