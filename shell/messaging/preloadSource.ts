import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createCodec } from '../page/codec.ts';
import { SECRET } from '../page/pageScripts.ts';
import { plainSource } from '../page/plainSource.ts';
import { readyCode } from './readyCode.ts';

/** Names the function that stops for the shell, and marks the handshake between the worlds. */
export const STOP = `stop${randomUUID().replaceAll('-', '')}`;
/** The event at which code for the page runs that was put there in a stop. */
export const RUN = `run${STOP}`;
export const BINDING = `send${STOP}`;
export const RECEIVER = `receive${STOP}`;
const READY = `ready${STOP}`;

export interface Preloads {
  /** Paths of the scripts, in the order in which they run. */
  scripts: string[];
  /** What stands at the end of their `process.argv`. */
  argv: string[];
  /** Whether they run in all frames, not only in the main one. */
  inSubFrames: boolean;
}

/** The code of a module as part of a script that holds all it imports. */
const pageSource = (file: string) =>
  plainSource(new URL(file, import.meta.url))
    .replace(/^import [^;]+;$/gm, '')
    .replace(/^export /gm, '');

const within = ({ inSubFrames }: Preloads) => (inSubFrames ? 'if (true)' : 'if (self === top)');

/** The half that runs in the page's own world, before the preload scripts. */
export function pageHalf(preloads: Preloads): string {
  const ready = readyCode.all.map((code) => `${JSON.stringify(code)}: (given) => (${code}\n)`);
  return `${within(preloads)} {
${pageSource('worlds.page.ts')}
awaitPreload(${JSON.stringify(STOP)}, ${JSON.stringify(READY)}, { ${ready} });
}
//# sourceURL=shell-internal:page`;
}

export function preloadHalf(preloads: Preloads): string {
  const settings = {
    stop: STOP,
    run: RUN,
    binding: BINDING,
    receiver: RECEIVER,
    ready: READY,
    argv: [process.execPath, ...preloads.argv],
    platform: process.platform,
  };
  return `${within(preloads)} {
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

/** One that fails leaves the others alone. */
function preloadScript(path: string): string {
  return `try { (function () {
${readFileSync(path, 'utf8')}
})(); } catch (error) {
console.error(${JSON.stringify(`Unable to load preload script: ${path}`)});
console.error(error);
}`;
}
