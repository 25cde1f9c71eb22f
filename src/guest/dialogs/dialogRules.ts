/** How the dialogs of a page that an agent drives are answered. */
import type { DialogPolicy } from '../channels/records.ts';
import type { MainWorldDialogConfig } from './mainWorldDialogs.ts';

const DIALOG_TYPES = ['alert', 'confirm', 'prompt', 'beforeunload'] as const;
export type DialogType = (typeof DIALOG_TYPES)[number];

export const normalizeDialogType = (type: unknown): DialogType =>
  DIALOG_TYPES.find((known) => known === type) ?? 'alert';

/** What "dismiss" answers: alerts are closed and pages are left, but nothing is confirmed. */
export const defaultAcceptForDismissPolicy = (type: DialogType): boolean =>
  type === 'alert' || type === 'beforeunload';

interface Ruling {
  action: 'accept' | 'dismiss' | 'manual';
  promptText?: string | undefined;
}

/** Without a policy, while an agent's step runs, all dialogs are dismissed. */
function ruleBy(policy: DialogPolicy | undefined): Ruling {
  if (!policy?.enabled) return { action: 'dismiss' };
  const { action = 'dismiss', promptText, fallbackAction, fallbackPromptText } = policy;
  if (action !== 'manual') return { action, promptText };
  return { action: fallbackAction ?? 'manual', promptText: fallbackPromptText ?? promptText };
}

/** The configuration of the script that answers within the page, where no dialog can wait for the Hub page. */
export function mainWorldConfigFor(policy: DialogPolicy | undefined): MainWorldDialogConfig {
  const { action, promptText } = ruleBy(policy);
  return {
    action: action === 'accept' ? 'accept' : 'dismiss',
    ...(promptText !== undefined && { promptText }),
  };
}

export interface DialogAnswer {
  accept: boolean;
  promptText?: string;
}

/** The answer to a dialog that blocks the page. Undefined if the Hub page is to give it. */
export function dialogAnswerFor(
  policy: DialogPolicy | undefined,
  type: DialogType,
  defaultPrompt: string,
): DialogAnswer | undefined {
  const { action, promptText } = ruleBy(policy);
  if (action === 'manual' && type !== 'beforeunload') return undefined;
  const accept = action === 'accept' || defaultAcceptForDismissPolicy(type);
  if (promptText !== undefined) return { accept, promptText };
  return accept && type === 'prompt' ? { accept, promptText: defaultPrompt } : { accept };
}
