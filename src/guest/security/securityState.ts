import type { WebContents } from 'electron';

export const WEBVIEW_SECURITY_STATE_CHANNEL = 'webview:security-state-changed';

/** How safe a guest's connection is. */
export interface WebviewSecurityState {
  webContentsId: number;
  /** Rises over all guests together. */
  seq: number;
  url: string;
  level: 'secure' | 'insecure' | 'dangerous' | 'neutral';
  certificate?: WebviewSecurityCertificate;
  /** The engine's name for what is wrong with it. */
  certificateError?: string;
}

export interface WebviewSecurityCertificate {
  subjectName: string;
  issuer: string;
  validFromMs: number;
  validToMs: number;
  protocol?: string;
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
