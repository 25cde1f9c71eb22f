import type { WebContents } from 'electron';

/** Reacts when the page's document has gone, be it for another one, by a crash or with the page. */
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
