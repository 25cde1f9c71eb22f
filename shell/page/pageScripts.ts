import { randomUUID } from 'node:crypto';
import { plainSource } from './plainSource.ts';

/** Marks the shell's questions among a page's own dialogs. */
export const SECRET = randomUUID();
/** Names the shell's world in a page, and the function it reports by. */
export const WORLD = `shell-${randomUUID()}`;
export const REPORT = `report${SECRET.replaceAll('-', '')}`;

/** The world of the preload scripts, and its number in Electron. */
export const PRELOAD_WORLD = `preload-${SECRET}`;
const PRELOAD_WORLD_ID = 999;

/** A name that no other client of the page can hit upon. "" stands for the page's own world. */
export function numberedWorld(id: number): string {
  if (id === 0) return '';
  return id === PRELOAD_WORLD_ID ? PRELOAD_WORLD : `world-${id}-${SECRET}`;
}

/** Whether a script world is the shell's, not one that the application has made by the protocol. */
export function isOwnWorld(name: string): boolean {
  return name === WORLD || name.endsWith(SECRET);
}

/** The source of a page script whose one function gets a way to ask the shell, and the arguments. */
export function pageScript(file: string, name: string, ...args: unknown[]): string {
  const [ask, source] = ['ask.page.ts', file].map((path) =>
    plainSource(new URL(path, import.meta.url)),
  );
  const given = [`createAsk(${JSON.stringify(SECRET)})`, ...args.map((arg) => JSON.stringify(arg))];
  return `(() => {${ask}\n${source}\n${name}(${given})})()\n//# sourceURL=shell-internal:${name}`;
}
