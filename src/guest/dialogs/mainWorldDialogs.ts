/** What the main process shares with its script that answers dialogs within the page's own JavaScript world. */

/** UTF-16 code units that the Hub page gets of each text of a dialog. The page may choose any length. */
export const MAX_DIALOG_TEXT_LENGTH = 10_000;
/** Dialogs a second that the Hub page is told of. All are answered. */
export const MAX_REPORTED_DIALOGS_PER_SECOND = 20;

export interface MainWorldDialogConfig {
  action: 'accept' | 'dismiss';
  /** The text that an accepted prompt returns instead of its default. */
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

/** Random names and tokens of one guest. Other scripts can't guess them, nor pass for the interceptor. */
export interface InterceptorSecrets {
  /** The global function through which reports reach the main process. */
  bindingName: string;
  /** Proves that a report comes from the interceptor. */
  authToken: string;
  /** Key of the symbol under which a window keeps the function that commands its interceptor. */
  controlKey: string;
  controlToken: string;
}

/** Key of the symbol under which an intercepting `prompt` takes the function that it gives back later. */
export const SET_PROMPT_FALLBACK_SYMBOL_KEY = '__vmr_set_prompt_fallback__';
