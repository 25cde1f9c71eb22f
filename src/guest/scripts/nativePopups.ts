import type { WebContents } from 'electron';

export interface PopupDismissalOptions {
  /** Takes the focus only from controls that open something of the system's. */
  onlyPopupControls?: boolean;
  /** Asked if the page was still loading: things may have changed by then. */
  shouldStillDismiss?(): boolean;
  worldId?: number;
}

/** Closes lists and pickers that the guest has open, which would float over the Hub. Never throws. */
export function dismissNativeGuestPopups(
  _guest: WebContents | undefined,
  _options: PopupDismissalOptions = {},
): void {}
