/** What the main process and its script in a guest's own world tell each other about dialogs. */

/** A page may open dialogs without end, of any length. All are answered, but not all are told of. */
export const MAX_DIALOG_TEXT_LENGTH = 10_000;
export const MAX_TOLD_DIALOGS_PER_SECOND = 20;

export interface MainWorldDialogConfig {
  action: 'accept' | 'dismiss';
  /** What an accepted prompt gives, instead of its default. */
  promptText?: string;
}

export interface MainWorldDialogReport {
  token: string;
  type: 'alert' | 'confirm' | 'prompt';
  message: string;
  defaultPrompt: string;
  url: string;
  accepted: boolean;
  userInput?: string;
}

/** Made afresh for each guest: only its page ever sees them, and no other script can guess them. */
export interface InterceptorSecrets {
  /** The function that brings reports to the main process. */
  bindingName: string;
  /** Stands in each report. */
  authToken: string;
  /** Names the symbol under which a window keeps the function that commands it. */
  controlKey: string;
  controlToken: string;
}

/** Names the symbol under which an intercepting `prompt` takes the one that it stands for. */
export const SET_PROMPT_FALLBACK_SYMBOL_KEY = '__vmr_set_prompt_fallback__';
