import type { BaseWindow } from 'electron';
import { bringToFront } from '../../windows/bringToFront.ts';
import { showBox } from '../../windows/showBox.ts';
import type { PromptKind, SshPrompt, SshPromptAnswer } from '../askpass/prompts.ts';
import type { HostQuestions } from '../questions/hostQuestions.ts';
import { firstLines } from '../questions/sheets.ts';
import { promptTitle } from './promptTitle.ts';
import { askSecret } from './promptWindow.ts';

export interface MarkedSshPrompt extends SshPrompt {
  /** See `sshMarksHostPrompts`. */
  hostPromptsMarked: boolean;
}

const CANCEL: SshPromptAnswer = { kind: 'cancel' };

const ASKED_FOR: Record<PromptKind, string> = {
  secret: 'for a password',
  confirm: 'a yes/no question',
  notice: 'for a security key touch',
};

/** Shows one of ssh's prompts on a window, and gives the user's answer. */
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
    showBox(parent, {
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
    // ssh still waits after an early "Yes", which doesn't count.
    if (answer === no || !isEarly) return { kind, yes: answer !== no };
  }
}
