import { randomUUID } from 'node:crypto';
import { plainSource } from '../plainSource.ts';

/** Begins the text of each dialog by which the shell's scripts ask the shell. */
export const SECRET = randomUUID();
/** Name of the shell's isolated world in each page. */
export const SHELL_WORLD = `shell-${randomUUID()}`;
export const REPORT_BINDING = `report${SECRET.replaceAll('-', '')}`;

/** Name of the isolated world of preload scripts. */
export const PRELOAD_WORLD = `preload-${SECRET}`;
const PRELOAD_WORLD_ID = 999;

/**
 * Name of the isolated world with this number in Electron. Random, so that no other client uses it. Empty for the
 * page's own world.
 */
export function worldName(id: number): string {
  if (id === 0) return '';
  return id === PRELOAD_WORLD_ID ? PRELOAD_WORLD : `world-${id}-${SECRET}`;
}

/** Whether an isolated world is the shell's own. The application may create others over the protocol. */
export function isShellWorld(name: string): boolean {
  return name === SHELL_WORLD || name.endsWith(SECRET);
}

/** The source of a page script that calls the file's one function with `ask` and the given arguments. */
export function pageScript(file: string, name: string, ...args: unknown[]): string {
  const [ask, source] = ['ask.page.ts', file].map((path) =>
    plainSource(new URL(path, import.meta.url)),
  );
  const given = [`createAsk(${JSON.stringify(SECRET)})`, ...args.map((arg) => JSON.stringify(arg))];
  return `(() => {${ask}\n${source}\n${name}(${given})})()\n//# sourceURL=shell-internal:${name}`;
}
