import type { WebContents } from 'electron';

/** Whom a tab's page turns to when it asks the user something. */
export interface GuestHostContext {
  hostSender: WebContents;
  tabKey: string;
  visible: boolean;
  isAgentStepActive?: boolean;
}

/** What a controller asks of a tab at each decision. */
export interface GuestFallbackContext {
  tabKey: string;
  isAgentStepActive?: boolean;
  /** The tab isn't in front, so the system's own pickers must not open for it. */
  suppressNativePopups?: boolean;
}
