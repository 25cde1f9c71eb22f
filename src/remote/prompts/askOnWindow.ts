import type { BaseWindow } from 'electron';
import { bringToFront } from '../../windows/bringToFront.ts';
import { showBoxNow } from '../../windows/showBox.ts';
import type { PromptKind, SshPrompt, SshPromptAnswer } from '../askpass/prompts.ts';
import type { HostQuestions } from '../questions/hostQuestions.ts';
import { firstLines } from '../questions/sheets.ts';
import { promptTitle } from './promptTitle.ts';
import { askSecret } from './promptWindow.ts';

/** A prompt of ssh, and whether ssh marks those that the host has worded. */
export interface MarkedSshPrompt extends SshPrompt {
  /** The result of `sshMarksHostPrompts`. */
  hostPromptsMarked: boolean;
}

const CANCEL: SshPromptAnswer = { kind: 'cancel' };

/** What the log says of a prompt, by its kind. */
const ASKED_FOR: Record<PromptKind, string> = {
  secret: 'for a password',
  confirm: 'a yes/no question',
  notice: 'for a security key touch',
};

/** Shows one of ssh's prompts on a window, and returns the user's answer. */
export async function askOnWindow(
  parent: BaseWindow,
  label: string,
  { kind, message, retry, signal, hostPromptsMarked }: MarkedSshPrompt,
  questions: HostQuestions,
): Promise<SshPromptAnswer> {
  // Neither the text nor the answer belongs in the log.
  console.log(`[SSH] ${label} asked ${ASKED_FOR[kind]}.`);
  if (parent.isDestroyed() || signal.aborted) return CANCEL;
  bringToFront(parent);
  const title = promptTitle(kind, message, label, hostPromptsMarked);
  const text = message.trim();
  if (kind === 'secret') {
    const answer = await askSecret(parent, { label, title, message: text, retry }, signal);
    return answer === undefined ? CANCEL : { kind, text: answer };
  }
  const isQuestion = kind === 'confirm';
  const no = isQuestion ? 1 : 0;
  const showPrompt = () =>
    showBoxNow(parent, {
      signal,
      type: isQuestion ? 'question' : 'info',
      title: `SSH: ${label}`,
      message: title,
      detail: firstLines(text),
      buttons: isQuestion ? ['Yes', 'No'] : ['Cancel'],
      defaultId: no,
      cancelId: no,
    });
  if (!isQuestion) {
    await showPrompt();
    return CANCEL;
  }
  for (;;) {
    const { answer, isEarly } = await questions.show(parent, showPrompt);
    if (parent.isDestroyed() || signal.aborted) return CANCEL;
    // An early "Yes" may have been meant for something else, so ssh's question shows again.
    if (answer === no || !isEarly) return { kind, yes: answer !== no };
  }
}
