import { randomUUID } from 'node:crypto';
import { setTimeout } from 'node:timers/promises';
import { CAPTURED_TITLE } from '../engine/chromium.ts';
import type { Page } from '../page/page.ts';
import { numberedWorld, pageScript } from '../page/pageScripts.ts';
import { runningEngine } from '../state.ts';

/** How long an id is good for, as in Electron. */
const LIFETIME_MS = 10_000;
/** How long a page may take to get another title, and how long Chromium to look for it. */
const PATIENCE_MS = 2_000;
/** No number that the application could give a world of its own. */
const TITLE_WORLD = -2;

interface Grant {
  requester: Page;
  source: Page;
}
const grants = new Map<string, Grant>();
/** Only one page can have the title at a time. */
let lastTurn: Promise<unknown> = Promise.resolve();

/** Lets a page capture another one, once and soon. Gives the id that it must name. */
export function mayCapture(requester: Page, source: Page): string {
  const id = randomUUID();
  grants.set(id, { requester, source });
  void setTimeout(LIFETIME_MS, undefined, { ref: false }).then(() => grants.delete(id));
  return id;
}

/** Does what a page can't do by itself: shows Chromium which tab it is to capture. */
export function serveCaptures(page: Page): void {
  page.sessions.prepare((session) => {
    void session.addScript(pageScript('../contents/tabCapture.page.ts', 'captureTabs'));
  });
  let endTurn = () => {};
  page.questions.answer('capture-begins', async ({ id }: { id: string }, frame) => {
    const grant = grants.get(id);
    if (grant?.requester !== page || frame.parent) return false;
    grants.delete(id);
    const turn = Promise.withResolvers<void>();
    endTurn = turn.resolve;
    const held = lastTurn.then(() => holdTitle(grant.source)).catch(() => undefined);
    lastTurn = held.then(async (giveBack) => {
      // The page may end before it says a word.
      if (giveBack) await Promise.race([turn.promise, patience()]);
      await giveBack?.();
    });
    return (await held) !== undefined;
  });
  page.questions.answer('capture-has-begun', () => endTurn());
}

const patience = () => setTimeout(PATIENCE_MS, undefined, { ref: false });

/**
 * Keeps the title on a page, through all its documents, until the result is called. Nothing if the
 * page can't be reached.
 */
async function holdTitle(source: Page): Promise<(() => Promise<unknown>) | undefined> {
  const script = {
    source: pageScript('../contents/tabTitle.page.ts', 'holdTitle', CAPTURED_TITLE),
    worldName: numberedWorld(TITLE_WORLD),
    runImmediately: true,
  };
  const added = source.send('Page.addScriptToEvaluateOnNewDocument', script);
  // A page without a renderer doesn't answer.
  const { identifier } = (await Promise.race([added, patience()])) ?? {};
  if (!identifier) return undefined;
  const giveBack = () => {
    source.post('Page.removeScriptToEvaluateOnNewDocument', { identifier });
    const call = 'globalThis.giveTitleBack?.()';
    source.worlds.run(source.frames.main, [call], { world: TITLE_WORLD }).catch(() => {});
    return until(async () => !(await hasTitle(source)));
  };
  // Chromium looks for the title only once, and then waits for ever: no other document should come
  // in that very moment.
  const isReady = async () => (await hasTitle(source)) && !source.navigations.isNavigatingMainFrame;
  if ((await until(isReady)) || (await hasTitle(source))) return giveBack;
  void giveBack();
  return undefined;
}

/** Whether the browser knows the page by the title. */
async function hasTitle({ targetId }: Page): Promise<boolean> {
  const { browser } = runningEngine();
  const about = await browser.send('Target.getTargetInfo', { targetId }).catch(() => undefined);
  return about?.targetInfo.title === CAPTURED_TITLE;
}

async function until(isSo: () => Promise<boolean>): Promise<boolean> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await setTimeout(1)) {
    if (await isSo()) return true;
  }
  return false;
}
