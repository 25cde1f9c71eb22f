import type { WebContents, WebFrameMain } from 'electron';
import { isBlankPopupUrl } from '../urls/webOrigins.ts';

/**
 * The origin, or failing that an address, against which something that the guest asks for is judged:
 * "null" for an opaque one. Nothing when the guest came from nowhere yet. Pass the request when the
 * guest asks for a window.
 */
export function getOpenerOrigin(
  guest: WebContents,
  windowRequest?: { referrer: { url: string } },
): string | undefined {
  const main = stateOf(guest.mainFrame) ?? { origin: '', url: guest.getURL() };
  // Nobody tells which frame asks for a window, but it is the one that was clicked.
  const asking = windowRequest && guest.focusedFrame;
  const askingOrigin = asking && asking !== guest.mainFrame ? stateOf(asking)?.origin : undefined;
  const isBlank = isBlankPopupUrl(main.url);
  if (askingOrigin === 'null' || (main.origin === 'null' && !isBlank)) return 'null';
  if (askingOrigin) return askingOrigin;
  if (main.origin && main.origin !== 'null') return main.origin;
  return isBlank ? windowRequest?.referrer.url || undefined : main.url;
}

/** Nothing for a frame whose renderer is gone, which can't be asked. */
function stateOf(frame: WebFrameMain) {
  try {
    return { origin: frame.origin, url: frame.url };
  } catch {
    return undefined;
  }
}
