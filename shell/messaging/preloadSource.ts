import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createCodec } from '../page/codec.ts';
import { SECRET } from '../page/pageScripts.ts';
import { plainSource } from '../plainSource.ts';

/** Name of the function that pauses a page for the shell, and of the event that connects the worlds. */
export const STOP = `stop${randomUUID().replaceAll('-', '')}`;
export const BINDING = `send${STOP}`;
export const RECEIVER = `receive${STOP}`;
const WAIT_IN_PAGE = `wait${STOP}`;
/** Name under which the waiting script leaves its function to the next script of its world. */
const CREATE_WAITING = `create${STOP}`;

export interface PreloadOptions {
  /** Paths of the preload scripts, in the order in which they run. */
  scripts: string[];
  /** Additional arguments in `process.argv`. */
  argv: string[];
  /** Whether the scripts also run in subframes. */
  inSubFrames: boolean;
}

/** The code of a module without its imports and exports. */
const pageSource = (file: string) =>
  plainSource(new URL(file, import.meta.url))
    .replace(/^import [^;]+;$/gm, '')
    .replace(/^export /gm, '');

const waitingSource = () => pageSource('waiting.page.ts');

/** The line at which a waiting page passes a breakpoint. Its condition holds the answer. */
export function answerPlace() {
  const [before = ''] = waitingSource().split('slot.rounds += 1');
  return { url: '^shell-internal:waiting$', lineNumber: before.split('\n').length };
}

const within = ({ inSubFrames }: PreloadOptions) =>
  inSubFrames ? 'if (true)' : 'if (self === top)';

/**
 * The script with the loop in which a page waits, for both worlds. It is short and runs before the others, since a
 * renderer process keeps all scripts that had a breakpoint, also when their documents are gone.
 */
export function waitingScript(preloads: PreloadOptions): string {
  return `${within(preloads)} globalThis.${CREATE_WAITING} = (() => {
${waitingSource()}
return createWaiting;
})();
//# sourceURL=shell-internal:waiting`;
}

const takeWaiting = `const createWaiting = globalThis.${CREATE_WAITING};
delete globalThis.${CREATE_WAITING};`;

/** The script for the page's own world. It runs before the preload scripts. */
export function pageWorldScript(preloads: PreloadOptions): string {
  return `${within(preloads)} {
${takeWaiting}
${pageSource('worlds.page.ts')}
awaitPreload(${JSON.stringify(STOP)}, ${JSON.stringify(WAIT_IN_PAGE)});
}
//# sourceURL=shell-internal:page`;
}

export function preloadWorldScript(preloads: PreloadOptions): string {
  const settings = {
    stop: STOP,
    binding: BINDING,
    receiver: RECEIVER,
    waitInPage: WAIT_IN_PAGE,
    argv: [process.execPath, ...preloads.argv],
    platform: process.platform,
  };
  return `${within(preloads)} {
${takeWaiting}
const { require, process } = (() => {
${createCodec}
${pageSource('worlds.page.ts')}
${pageSource('../page/ask.page.ts')}
${pageSource('preload.page.ts')}
return preparePreload(${JSON.stringify(settings)}, createAsk(${JSON.stringify(SECRET)}));
})();
${preloads.scripts.map(preloadScript).join('\n')}
}
//# sourceURL=shell-internal:preload`;
}

/** A preload script that fails doesn't stop the others. */
function preloadScript(path: string): string {
  return `try { (function () {
${readFileSync(path, 'utf8')}
})(); } catch (error) {
console.error(${JSON.stringify(`Unable to load preload script: ${path}`)});
console.error(error);
}`;
}
