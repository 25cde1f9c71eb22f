/** What the prompt window's page and the application tell each other. */
export const SHOW_PROMPT = 'ssh-prompt:show';
export const SUBMIT_ANSWER = 'ssh-prompt:submit';
export const CANCEL_PROMPT = 'ssh-prompt:cancel';

export interface SshPromptPayload {
  /** The host as the user named it. */
  label: string;
  title: string;
  message: string;
  /** The last answer may not have worked. */
  retry: boolean;
}

/** ssh reads no more of an answer. */
export const MAX_ANSWER_BYTES = 1023;
/** Keys and clicks that were aimed at the window below have no effect for this long. */
export const ARMING_MS = 500;

/** Ids of the page's elements. */
export const ELEMENTS = {
  label: 'label',
  title: 'title',
  message: 'message',
  answer: 'answer',
  retry: 'retry',
  tooLong: 'too-long',
  cancel: 'cancel',
  submit: 'submit',
} as const;
