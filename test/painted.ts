import type { WebContents } from 'electron';

/** Waits until a page has painted. Before that, Chromium drops keys and clicks. */
export async function painted(page: WebContents): Promise<void> {
  const frame = 'new Promise((done) => requestAnimationFrame(() => done()))';
  for (let frames = 0; frames < 2; frames++) await page.executeJavaScript(frame);
}
