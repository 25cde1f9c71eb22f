import type { WebContents } from 'electron';

export const WEBVIEW_SECURITY_STATE_CHANNEL = 'webview:security-state-changed';

/** How safe a guest's connection is. The engineer of this file gives it its fields. */
export interface WebviewSecurityState {
  webContentsId: number;
  /** Rises over all guests together. */
  seq: number;
}

export interface SecurityTrackingOptions {
  /** The page that may ask about the guest; a popup has none. */
  getOwnerId?(): number | undefined;
  onChange(state: WebviewSecurityState): void;
}

export function trackGuestSecurityState(
  _guest: WebContents,
  _options: SecurityTrackingOptions,
): void {}
