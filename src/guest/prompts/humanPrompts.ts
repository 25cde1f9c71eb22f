/** What a page's `prompt` asks the main process, where its script waits for the answer. */
export const HUMAN_PROMPT_SYNC_CHANNEL = 'webview:human-prompt-sync';

const MAX_HUMAN_PROMPT_TEXT_LENGTH = 2_000;

export interface HumanPrompt {
  message: string;
  defaultValue: string;
}

/** Reads what a page says, which can be anything, and of any length. */
export function readPrompt(request: unknown): HumanPrompt {
  let prompt: Partial<HumanPrompt> | null = null;
  try {
    prompt = JSON.parse(String(request));
  } catch {}
  return { message: clampText(prompt?.message), defaultValue: clampText(prompt?.defaultValue) };
}

export const clampText = (text: unknown): string =>
  typeof text === 'string' ? text.slice(0, MAX_HUMAN_PROMPT_TEXT_LENGTH) : '';
