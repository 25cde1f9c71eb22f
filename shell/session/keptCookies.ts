import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { BrowserContext, Engine } from '../engine/engine.ts';

/** As often as Chromium itself writes them down. */
const SAVE_MS = 30_000;

/**
 * Keeps the cookies of one context in a folder between runs. Chromium forgets all contexts but its own,
 * and can be asked for nothing else of them.
 */
export async function keepCookies(engine: Engine, context: BrowserContext, folder: string) {
  const file = join(folder, 'cookies.json');
  const browserContextId = context.id;
  let saved = readSaved(file);
  const cookies: Protocol.Network.Cookie[] = JSON.parse(saved);
  await engine.browser.send('Storage.setCookies', { cookies, browserContextId }).catch(() => {});
  const save = async () => {
    const held = await engine.browser.send('Storage.getCookies', { browserContextId });
    const text = JSON.stringify(held.cookies.filter(({ session }) => !session));
    if (text === saved) return;
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, text, { mode: 0o600 });
    saved = text;
  };
  const timer = setInterval(() => save().catch(() => {}), SAVE_MS).unref();
  engine.beforeClose.add(async () => {
    clearInterval(timer);
    await save();
  });
}

function readSaved(file: string): string {
  try {
    const text = readFileSync(file, 'utf8');
    JSON.parse(text);
    return text;
  } catch {
    // The first run, or one that ended in the middle of writing.
    return '[]';
  }
}
