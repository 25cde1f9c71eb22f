import { randomUUID } from 'node:crypto';
import { setTimeout } from 'node:timers/promises';
import { CAPTURED_TITLE } from '../engine/chromium.ts';
import type { Page } from '../page/page.ts';
import { pageScript, worldName } from '../page/pageScripts.ts';
import { runningEngine } from '../state.ts';

/** Time for which a capture's id is valid, as in Electron. */
const ID_LIFETIME_MS = 10_000;
/** Time that a page may take to change its title, and Chromium to find it. */
const CAPTURE_TIMEOUT_MS = 2_000;
/** Number of the isolated world that sets the title. The application can't use a negative one. */
const TITLE_WORLD = -2;

interface Grant {
  requester: Page;
  source: Page;
}
const grants = new Map<string, Grant>();
/** Only one page at a time can have the title. */
let lastTurn: Promise<unknown> = Promise.resolve();

/** Allows a page to capture another once, and returns the id for that. */
export function allowCapture(requester: Page, source: Page): string {
  const id = randomUUID();
  grants.set(id, { requester, source });
  void setTimeout(ID_LIFETIME_MS, undefined, { ref: false }).then(() => grants.delete(id));
  return id;
}

/** Answers a page's questions about captures, and gives the captured page the title that Chromium looks for. */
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
    lastTurn = held.then(async (restoreTitle) => {
      // The page may close before it reports.
      if (restoreTitle) await Promise.race([turn.promise, timeout()]);
      await restoreTitle?.();
    });
    return (await held) !== undefined;
  });
  page.questions.answer('capture-has-begun', () => endTurn());
}

const timeout = () => setTimeout(CAPTURE_TIMEOUT_MS, undefined, { ref: false });

/**
 * Gives a page the title, also in its next documents, until the returned function is called. Returns nothing if the
 * page doesn't answer.
 */
async function holdTitle(source: Page): Promise<(() => Promise<unknown>) | undefined> {
  const script = {
    source: pageScript('../contents/tabTitle.page.ts', 'holdTitle', CAPTURED_TITLE),
    worldName: worldName(TITLE_WORLD),
    runImmediately: true,
  };
  const added = source.send('Page.addScriptToEvaluateOnNewDocument', script);
  // A page without a renderer process doesn't answer.
  const { identifier } = (await Promise.race([added, timeout()])) ?? {};
  if (!identifier) return undefined;
  const restoreTitle = () => {
    source.post('Page.removeScriptToEvaluateOnNewDocument', { identifier });
    const call = 'globalThis.restoreTitle?.()';
    source.worlds.run(source.frames.main, [call], { world: TITLE_WORLD }).catch(() => {});
    return until(async () => !(await hasTitle(source)));
  };
  // Chromium looks for the title only once and then waits for ever, so the page shouldn't navigate just then.
  const isReady = async () => (await hasTitle(source)) && !source.navigations.isNavigatingMainFrame;
  if ((await until(isReady)) || (await hasTitle(source))) return restoreTitle;
  void restoreTitle();
  return undefined;
}

/** Whether Chromium's browser process has the new title. */
async function hasTitle({ targetId }: Page): Promise<boolean> {
  const { browser } = runningEngine();
  const about = await browser.send('Target.getTargetInfo', { targetId }).catch(() => undefined);
  return about?.targetInfo.title === CAPTURED_TITLE;
}

async function until(isSo: () => Promise<boolean>): Promise<boolean> {
  for (const end = Date.now() + CAPTURE_TIMEOUT_MS; Date.now() < end; await setTimeout(1)) {
    if (await isSo()) return true;
  }
  return false;
}
