import { MAX_ANSWER_BYTES } from '../prompts/promptMessages.ts';

/** What ssh asks for: a secret, a yes or no, or that a security key be touched. */
export type PromptKind = 'secret' | 'confirm' | 'notice';

export interface SshPrompt {
  kind: PromptKind;
  message: string;
  /** The same ssh asks again: the last answer was refused. */
  retry: boolean;
  /** Aborted once ssh no longer waits. */
  signal: AbortSignal;
}

export type SshPromptAnswer =
  { kind: 'secret'; text: string } | { kind: 'confirm'; yes: boolean } | { kind: 'cancel' };

/** On Windows ssh would need a program of its own to ask through. */
export const canPrompt = (platform: NodeJS.Platform = process.platform) => platform !== 'win32';

/** `hint` is what ssh puts into SSH_ASKPASS_PROMPT, which older ones and some questions leave out. */
export function promptKind(hint: string, text: string): PromptKind {
  if (hint === 'none') return 'notice';
  const isQuestion = /\(yes\/no(?:\/\[fingerprint\])?\)[?:]\s*$/.test(text);
  return hint === 'confirm' || isQuestion ? 'confirm' : 'secret';
}

/** The text that ssh reads; none when it gets no answer. */
export function answerText(kind: PromptKind, answer?: SshPromptAnswer): string | undefined {
  if (answer?.kind !== kind) return undefined;
  if (answer.kind === 'confirm') return answer.yes ? 'yes' : 'no';
  if (answer.kind !== 'secret') return undefined;
  const { text } = answer;
  return Buffer.byteLength(text) <= MAX_ANSWER_BYTES && !/[\r\n\0]/.test(text) ? text : undefined;
}
