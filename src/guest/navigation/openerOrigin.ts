import type { WebContents } from 'electron';

/**
 * The origin against which something that the guest asks for is judged: "null" for an opaque one. A
 * request for a window also brings its referrer.
 */
export function getOpenerOrigin(
  _guest: WebContents,
  _windowRequest?: { referrer: { url: string } },
): string | undefined {
  return undefined;
}
