import type { WebContents } from 'electron';

/** The tab that a guest is. Read anew for each decision, as a living tab may pass to another Hub page. */
export interface GuestHostContext {
  hostSender: WebContents;
  tabKey: string;
  visible: boolean;
  isAgentStepActive: boolean;
  /** A remote viewer controls the tab. */
  remoteControlActive?: boolean;
}

export interface GuestFallbackContext extends GuestHostContext {
  /** The tab isn't the topmost view, so the system's own pickers must not open for it. */
  suppressNativePopups?: boolean;
}
