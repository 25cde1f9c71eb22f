import type { WebContents } from 'electron';

/** Calls `react` when the page has loaded another document, crashed or closed. Returns what stops that. */
export function onDocumentGone(page: WebContents, react: () => void): () => void {
  page.on('did-navigate', react);
  page.on('render-process-gone', react);
  page.on('destroyed', react);
  return () => {
    page.off('did-navigate', react);
    page.off('render-process-gone', react);
    page.off('destroyed', react);
  };
}
