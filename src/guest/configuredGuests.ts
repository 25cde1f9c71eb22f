/** The guests of the built-in browser, and what the rules for one guest share. */
import type { BaseWindow, Session, WebContents } from 'electron';
import type { GuestFavicons } from './favicons/guestFavicons.ts';
import { GuestParts } from './guestParts.ts';
import type { GuestHostContext } from './hostContext.ts';
import type { ExternalLaunchDispatcher } from './navigation/externalLaunch.ts';
import type { GuestNavigationChecks } from './navigation/guestNavigationChecks.ts';
import type { ExternalAuthNavigationGate } from './navigation/signInGate.ts';
import type { GuestUserActivationTracker } from './navigation/userActivation.ts';
import type { GuestPopups } from './popups/guestPopups.ts';

/** What all rules of one guest can use. It lasts as long as the guest. */
export interface GuestContext {
  readonly guest: WebContents;
  /** Stays readable when the guest is gone. */
  readonly webContentsId: number;
  readonly session: Session;
  /** Absent for a guest that is no tab. */
  getTab?(): GuestHostContext;
  /** The Hub page that the guest belongs to now: a living tab may pass to another one. */
  getHost(): WebContents | undefined;
  /** Tells the Hub page, unless it is gone. */
  sendToHost(channel: string, ...args: unknown[]): void;
  /** Asks the Hub page to open the address in a new tab. */
  forwardNewTabToHost(url: string): void;
  /** The window over which the guest's popups open. */
  getParentWindow(): BaseWindow | undefined;
  /** Milliseconds of a clock that never goes back. */
  now(): number;
  /** Opens addresses in the system browser at a bounded rate; popups share their opener's. */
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

/** Also answers for a guest that is gone, while somebody still holds it. */
export const configuredWebviewOf = (guest: WebContents) => configuredWebviews.find(guest);

/** Answers for living guests only. */
export const getConfiguredWebview = (guestId: number) => configuredWebviews.find(guestId);

/** Whether the page is a living guest that belongs to the sender. */
export function isOwnedBrowserGuestWebContents(
  guest: WebContents | undefined,
  senderId: number,
): boolean {
  if (!guest || guest.isDestroyed()) return false;
  if (configuredWebviewOf(guest)?.getHost()?.id === senderId) return true;
  return guest.getType() === 'webview' && guest.hostWebContents?.id === senderId;
}
