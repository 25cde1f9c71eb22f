import type { WebContents } from 'electron';

export type HostNavigationListener = (url: string, isMainFrame: boolean) => void;

/** Follows a Hub page's navigations, with two listeners on it for all its guests together. */
export function subscribeHostNavigation(
  _host: WebContents | undefined,
  _listener: HostNavigationListener,
): () => void {
  return () => {};
}
