import type { GuestContext } from '../configuredGuests.ts';

export const WEBVIEW_FAVICON_UPDATED_CHANNEL = 'webview:favicon-updated';

/** Finds the icon of what a guest shows, and tells the Hub page. */
export class GuestFavicons {
  constructor(_context: GuestContext) {}

  onDocumentCommit(_url: string): void {}
  onInPageCommit(_url: string, _isMainFrame: boolean): void {}
  onFaviconList(_urls: string[]): void {}
  onLoadingStopped(): void {}
}
