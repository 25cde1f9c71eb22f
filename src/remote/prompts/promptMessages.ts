/** IPC channel by which the prompt window's page gets an `SshPromptPayload`. */
export const SHOW_PROMPT = 'ssh-prompt:show';
/** IPC channel by which the page sends the user's answer. */
export const SUBMIT_ANSWER = 'ssh-prompt:submit';
/** IPC channel by which the page tells that the user has cancelled. */
export const CANCEL_PROMPT = 'ssh-prompt:cancel';

/** What the prompt window shows. */
export interface SshPromptPayload {
  /** The host's name as the user has typed it. */
  label: string;
  title: string;
  message: string;
  /** Whether ssh asks again, as the last answer may have been wrong. */
  retry: boolean;
}

/** Bytes that ssh reads of an answer. */
export const MAX_ANSWER_BYTES = 1023;
/** Time during which a new prompt ignores input, in milliseconds: it may have been meant for the window below. */
export const ARMING_MS = 500;

/** Ids of the elements in the prompt window's page. */
export const ELEMENT_IDS = {
  label: 'label',
  title: 'title',
  message: 'message',
  answer: 'answer',
  retry: 'retry',
  tooLong: 'too-long',
  cancel: 'cancel',
  submit: 'submit',
} as const;
