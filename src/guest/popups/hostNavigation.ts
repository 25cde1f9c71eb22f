import type { WebContents } from 'electron';

type HostNavigationListener = (url: string, isMainFrame: boolean) => void;

interface Multiplexer {
  listeners: Set<HostNavigationListener>;
  /** Removes the two listeners from the Hub page. */
  stop(): void;
}

const multiplexers = new WeakMap<WebContents, Multiplexer>();

/** Tells of a Hub page's navigations. All its guests share two listeners on it, as Node warns of more than ten. */
export function subscribeHostNavigation(
  host: WebContents | undefined,
  listener: HostNavigationListener,
): () => void {
  if (!host || host.isDestroyed()) return () => {};
  const multiplexer = multiplexers.get(host) ?? listenTo(host);
  const { listeners, stop } = multiplexer;
  // The same function may subscribe twice.
  const own: HostNavigationListener = (...news) => listener(...news);
  listeners.add(own);
  return () => {
    if (!listeners.delete(own) || listeners.size > 0) return;
    multiplexers.delete(host);
    stop();
  };
}

function listenTo(host: WebContents): Multiplexer {
  const listeners = new Set<HostNavigationListener>();
  const tell = (url: string, isMainFrame: boolean) => {
    for (const listener of [...listeners]) listener(url, isMainFrame);
  };
  const onCommit = (_event: unknown, url: string) => tell(url, true);
  const onMoveWithin = (_event: unknown, url: string, isMainFrame: boolean) =>
    tell(url, isMainFrame);
  host.on('did-navigate', onCommit);
  host.on('did-navigate-in-page', onMoveWithin);
  const stop = () => {
    host.off('did-navigate', onCommit);
    host.off('did-navigate-in-page', onMoveWithin);
  };
  const multiplexer = { listeners, stop };
  multiplexers.set(host, multiplexer);
  return multiplexer;
}
