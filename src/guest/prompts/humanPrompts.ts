/** The synchronous IPC channel on which a page's `prompt` waits for the user's answer. */
export const HUMAN_PROMPT_SYNC_CHANNEL = 'webview:human-prompt-sync';

const MAX_HUMAN_PROMPT_TEXT_LENGTH = 2_000;

export interface HumanPrompt {
  message: string;
  defaultValue: string;
}

/** Parses a page's request, which can be anything and of any length. */
export function readPrompt(request: unknown): HumanPrompt {
  let prompt: Partial<HumanPrompt> | null = null;
  try {
    prompt = JSON.parse(String(request));
  } catch {}
  return { message: clampText(prompt?.message), defaultValue: clampText(prompt?.defaultValue) };
}

export const clampText = (text: unknown): string =>
  typeof text === 'string' ? text.slice(0, MAX_HUMAN_PROMPT_TEXT_LENGTH) : '';
