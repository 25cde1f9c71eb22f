/** Puts a guest of the built-in browser under all rules for guests, once for its whole life. */
import type { BaseWindow, WebContents } from 'electron';

export const WEBVIEW_OPEN_NEW_TAB_CHANNEL = 'webview:open-new-tab';

export interface BrowserGuestOptions {
  /** Set for a native tab view. Without it only embedded web-view guests are accepted. */
  allowWebContentsView?: boolean;
  /** The Hub page that owns the guest, asked each time. Else the page that embeds it. */
  getHostWebContents?(): WebContents | undefined;
  /** Else the window that shows the host, or the focused Hub window. */
  getParentWindow?(): BaseWindow | undefined;
  /** Opens an address in the system browser. Nobody waits for it. */
  openExternal?(url: string): unknown;
  now?(): number;
  /** A further reason to count the guest as driven by the agent. */
  isAgentControlled?(): boolean;
}

/** Everything is attached when it returns, so the caller may load the guest right after. */
export function configureWebviewBrowserContents(
  _contents: WebContents | undefined,
  _options: BrowserGuestOptions = {},
): void {}

/** Once, before the first guest: who counts as driven by the agent, and what that closes. */
export function startGuestPolicy(): void {}
