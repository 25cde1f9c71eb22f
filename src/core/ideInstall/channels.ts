/** Messages between the wizard's page and the main process. */
export const COMPLETE = 'wizard:complete';
export const SETUP_COMPLETE = 'wizard:setup-complete';

/** What the wizard's bridge gives its page, as `wizardAPI`. */
export interface WizardApi {
  completeWizard(shouldDownload: boolean): Promise<void>;
  /** Returns the end of the subscription. */
  onSetupComplete(callback: () => void): () => void;
}
