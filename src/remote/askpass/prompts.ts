import { MAX_ANSWER_BYTES } from '../prompts/promptMessages.ts';

/** `secret` asks for a text such as a password, `confirm` for a yes or no, `notice` to touch a security key. */
export type PromptKind = 'secret' | 'confirm' | 'notice';

export interface SshPrompt {
  kind: PromptKind;
  message: string;
  /** ssh asks again, since the last answer was wrong. */
  retry: boolean;
  /** Aborted when ssh no longer waits for the answer. */
  signal: AbortSignal;
}

export type SshPromptAnswer =
  { kind: 'secret'; text: string } | { kind: 'confirm'; yes: boolean } | { kind: 'cancel' };

/** Whether ssh's prompts can be shown. On Windows this would take a native askpass program. */
export const canPrompt = () => process.platform !== 'win32';

/** `hint` is the value of SSH_ASKPASS_PROMPT, which older versions of ssh and some prompts don't set. */
export function promptKind(hint: string, text: string): PromptKind {
  if (hint === 'none') return 'notice';
  const isQuestion = /\(yes\/no(?:\/\[fingerprint\])?\)[?:]\s*$/.test(text);
  return hint === 'confirm' || isQuestion ? 'confirm' : 'secret';
}

/** The text that ssh gets as the answer, or undefined if it gets none. */
export function answerText(kind: PromptKind, answer?: SshPromptAnswer): string | undefined {
  if (answer?.kind !== kind) return undefined;
  if (answer.kind === 'confirm') return answer.yes ? 'yes' : 'no';
  if (answer.kind !== 'secret') return undefined;
  const { text } = answer;
  return Buffer.byteLength(text) <= MAX_ANSWER_BYTES && !/[\r\n\0]/.test(text) ? text : undefined;
}
