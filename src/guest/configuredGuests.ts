/** The guests of the built-in browser, and what the rules for one guest share. */
import type { BaseWindow, Session, WebContents } from 'electron';
import type { GuestFavicons } from './favicons/guestFavicons.ts';
import type { GuestHostContext } from './guestHosts.ts';
import { GuestParts } from './guestParts.ts';
import type { ExternalLaunchDispatcher } from './navigation/externalLaunch.ts';
import type { GuestNavigationChecks } from './navigation/guestNavigationChecks.ts';
import type { ExternalAuthNavigationGate } from './navigation/signInGate.ts';
import type { GuestUserActivationTracker } from './navigation/userActivation.ts';
import type { GuestPopups } from './popups/guestPopups.ts';

/** What the rules for one guest share, for as long as the guest lives. */
export interface GuestContext {
  readonly guest: WebContents;
  /** The guest's id, which can be read here even when the guest is destroyed. */
  readonly webContentsId: number;
  readonly session: Session;
  /** The tab that the guest is. Absent for an embedded `webview`. */
  getTab?(): GuestHostContext;
  /** The Hub page that the guest belongs to now: a living tab may pass to another one. */
  getHost(): WebContents | undefined;
  /** Sends a message to the Hub page, unless that is gone. */
  sendToHost(channel: string, ...args: unknown[]): void;
  /** Asks the Hub page to open the address in a new tab. */
  forwardNewTabToHost(url: string): void;
  /** The window over which the guest's popups open. */
  getParentWindow(): BaseWindow | undefined;
  /** Milliseconds of a clock that never goes back. */
  now(): number;
  /** Opens addresses in the system browser at a bounded rate, which the guest's popups share. */
  maybeOpenExternal: ExternalLaunchDispatcher;
  guestUserActivation: GuestUserActivationTracker;
  guestExternalAuthGate: ExternalAuthNavigationGate;
}

export interface ConfiguredWebviewState extends GuestContext {
  readonly navigation: GuestNavigationChecks;
  readonly popups: GuestPopups;
  readonly favicons: GuestFavicons;
  dispose(): void;
}

export const configuredWebviews = new GuestParts((_guest, state: ConfiguredWebviewState) => state);

/** Finds a guest by its object, even when it is destroyed. */
export const configuredWebviewOf = (guest: WebContents) => configuredWebviews.find(guest);

/** Finds a living guest by its id. */
export const getConfiguredWebview = (guestId: number) => configuredWebviews.find(guestId);

/** Whether the page is a living guest of the Hub page with the id `senderId`. */
export function isOwnedBrowserGuestWebContents(
  guest: WebContents | undefined,
  senderId: number,
): boolean {
  if (!guest || guest.isDestroyed()) return false;
  if (configuredWebviewOf(guest)?.getHost()?.id === senderId) return true;
  return guest.getType() === 'webview' && guest.hostWebContents?.id === senderId;
}
