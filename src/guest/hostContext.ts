import type { WebContents } from 'electron';

/** Whose tab a guest is, and who acts on it. Asked at each decision: a living tab may pass to another Hub page. */
export interface GuestHostContext {
  hostSender: WebContents;
  tabKey: string;
  visible: boolean;
  isAgentStepActive: boolean;
  /** Somebody far away steers the tab. */
  remoteControlActive?: boolean;
}

export interface GuestFallbackContext extends GuestHostContext {
  /** The tab isn't in front, so the system's own pickers must not open for it. */
  suppressNativePopups?: boolean;
}
