/*
 * Describes what tabs ask of the parts that look after their pages, such as prompts, file choosers
 * and network tracking, and supplies an implementation of each that does nothing. Those answer
 * false wherever an answer is due, so a caller can use them without first checking whether the
 * feature exists.
 */
import type { Session, WebContents } from 'electron';
import type { GuestHostContext } from './tabs/tab.ts';

/** What the dialog controller must know of a tab whenever it decides something. */
export interface DialogContext {
  tabKey: string;
  isAgentStepActive: boolean;
}

export interface FileChooserContext {
  tabKey: string;
  suppressNativePopups: boolean;
}

export interface GuestDialogController {
  /**
   * `context` is a function so that the controller can ask for the tab's state at the moment it
   * decides, not as it was at registration. It may be left out here, unlike for file choosers.
   */
  registerGuest(guest: WebContents, owner: WebContents, context?: () => DialogContext): void;
  syncFallbackContext(guest: WebContents): Promise<boolean>;
  disposeGuest(guest: WebContents): void;
}

export interface GuestFileChooserController {
  registerGuest(guest: WebContents, owner: WebContents, context: () => FileChooserContext): void;
  syncInterception(guest: WebContents): Promise<boolean>;
  isFileChooserAllowed(guestId: number): boolean;
}

/** What tabs need of the parts that look after their pages. */
export interface GuestServices {
  guestPromptController: {
    cancelForGuest(guestId: number): boolean;
    /**
     * The resolver may answer null, so an implementation must cope with a guest that has no host.
     */
    setHostResolver(resolve: (guestId: number) => GuestHostContext | null): void;
    setPromptVisibilityListener(listener: (tabKey: string, open: boolean) => void): void;
  };
  deviceChooserController: { cancelForGuest(guestId: number): void };
  guestNetworkController: {
    trackGuest(guest: WebContents, options: { sender: WebContents }): void;
  };
  guestWebMcpController: {
    isEnabled(): boolean;
    setEnabled(enabled: boolean): void;
    noteGuestCreated(guestId: number, hasFeature: boolean): void;
    noteGuestDisposed(guestId: number): void;
  };
  configureSessionPromptPreload(session: Session): void;
  configureSessionWebAuthn(session: Session): void;
  attachWebviewWebAuthnUserActivationTracking(guest: WebContents): void;
}

/** Answers of the parts that the application doesn't have yet. */
export const ABSENT_GUEST_SERVICES: GuestServices = {
  guestPromptController: {
    cancelForGuest: () => false,
    setHostResolver() {},
    setPromptVisibilityListener() {},
  },
  deviceChooserController: { cancelForGuest() {} },
  guestNetworkController: { trackGuest() {} },
  guestWebMcpController: {
    // Stays false even after `setEnabled(true)`, because nothing is stored.
    isEnabled: () => false,
    setEnabled() {},
    noteGuestCreated() {},
    noteGuestDisposed() {},
  },
  configureSessionPromptPreload() {},
  configureSessionWebAuthn() {},
  attachWebviewWebAuthnUserActivationTracking() {},
};

export const ABSENT_DIALOG_CONTROLLER: GuestDialogController = {
  registerGuest() {},
  // Resolves to false and doesn't reject, so awaiting it needs no special handling.
  syncFallbackContext: async () => false,
  disposeGuest() {},
};

/**
 * Registering a guest changes nothing here: `isFileChooserAllowed` answers false for any id,
 * registered or not.
 */
export const ABSENT_FILE_CHOOSER_CONTROLLER: GuestFileChooserController = {
  registerGuest() {},
  syncInterception: async () => false,
  isFileChooserAllowed: () => false,
};
