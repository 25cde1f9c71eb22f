import type { WebContents } from 'electron';

/** Whom a tab's page turns to when it asks the user something. */
export interface GuestHostContext {
  hostSender: WebContents;
  tabKey: string;
  visible: boolean;
  isAgentStepActive?: boolean;
}

/** What a controller asks of a tab at each decision: it may have passed to another Hub page since. */
export interface GuestFallbackContext extends Omit<GuestHostContext, 'visible'> {
  /** The tab isn't in front, so the system's own pickers must not open for it. */
  suppressNativePopups?: boolean;
}
