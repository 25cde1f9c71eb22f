/** Asks the main process for the answer to a page's `prompt`, which stands still meanwhile. */
export const HUMAN_PROMPT_SYNC_CHANNEL = 'webview:human-prompt-sync';

export interface HumanPrompt {
  message: string;
  defaultValue: string;
}
