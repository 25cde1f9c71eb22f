import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { BrowserContext, Engine } from '../engine/engine.ts';

/** Interval at which cookies are saved, the same as Chromium's. */
const SAVE_MS = 30_000;

/**
 * Saves the cookies of a browser context in a folder, and loads those of the last run. Chromium keeps no data of any
 * context but its default one, and the protocol gives only the cookies.
 */
export async function persistCookies(engine: Engine, context: BrowserContext, folder: string) {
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
    // This is the first run, or the last one ended while writing.
    return '[]';
  }
}
