/** The page in which the user answers ssh, and the room that it needs. */
import { ELEMENTS, MAX_ANSWER_BYTES, type SshPromptPayload } from './promptMessages.ts';

export const PAGE_WIDTH = 440;
/** Past it the prompt's text scrolls. */
const MAX_PAGE_HEIGHT = 420;

/** Low estimates, so that a long text gets more room than it needs rather than less. */
const TITLE_COLUMNS = 38;
const MESSAGE_COLUMNS = 52;
/** Those that take two columns, as East Asian scripts do. */
const WIDE_CHARS =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6]/g;

/** The rows from top to bottom, as `STYLE` lays them out. */
export function pageHeight({ title, message, retry }: Omit<SshPromptPayload, 'label'>): number {
  const rows = [
    20,
    16 + 2,
    22 * lineCount(title, TITLE_COLUMNS),
    message && 6 + 18 * lineCount(message, MESSAGE_COLUMNS),
    16 + 32,
    retry && 8 + 16,
    20 + 32,
    20,
  ];
  return Math.min(
    rows.reduce<number>((sum, row) => sum + Number(row), 0),
    MAX_PAGE_HEIGHT,
  );
}

/** How many lines a text takes when it wraps at spaces, and a word that is too long anywhere. */
export function lineCount(text: string, columns: number): number {
  let lines = 0;
  for (const paragraph of text.split('\n')) {
    lines++;
    let used = 0;
    for (const word of paragraph.split(' ')) {
      const width = word.length + (word.match(WIDE_CHARS)?.length ?? 0);
      const needed = used === 0 ? width : used + 1 + width;
      if (needed <= columns) {
        used = needed;
        continue;
      }
      const spans = Math.max(1, Math.ceil(width / columns));
      lines += spans - 1 + (used > 0 ? 1 : 0);
      used = width - (spans - 1) * columns;
    }
  }
  return lines;
}

export const PROMPT_COLORS = {
  light: {
    card: '#FFFFFF',
    text: '#1F2025',
    soft: '#5D6069',
    line: '#C4C7CE',
    accent: '#2B5FD9',
    onAccent: '#FFFFFF',
    alert: '#B3261E',
  },
  dark: {
    card: '#131317',
    text: '#ECEDF0',
    soft: '#A3A6AF',
    line: '#43464F',
    accent: '#8AB0FF',
    onAccent: '#0E1526',
    alert: '#FFB4AB',
  },
} as const;

type PromptTheme = keyof typeof PROMPT_COLORS;

const STYLE = `
* { box-sizing: border-box; margin: 0; }
[hidden] { display: none !important; }
body {
  display: flex;
  flex-direction: column;
  height: 100vh;
  padding: 20px 24px;
  background: var(--card);
  color: var(--text);
  font: 14px/20px system-ui, sans-serif;
  cursor: default;
  user-select: none;
}
.context {
  flex: none;
  margin-bottom: 2px;
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: nowrap;
}
.context, .notes { color: var(--soft); font-size: 12px; line-height: 16px; }
h1 { flex: none; font-size: 16px; line-height: 22px; font-weight: 600; overflow-wrap: anywhere; }
#${ELEMENTS.message} {
  flex: 1 1 auto;
  min-height: 0;
  margin-top: 6px;
  overflow-y: auto;
  font-size: 13px;
  line-height: 18px;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  user-select: text;
}
input {
  flex: none;
  width: 100%;
  height: 32px;
  margin-top: 16px;
  padding: 0 10px;
  border: 1px solid var(--line);
  border-radius: 6px;
  background: transparent;
  color: inherit;
  font: inherit;
}
#${ELEMENTS.retry} { flex: none; margin-top: 8px; }
footer { flex: none; display: flex; align-items: center; gap: 8px; margin-top: 20px; }
#${ELEMENTS.tooLong} { color: var(--alert); }
button {
  height: 32px;
  padding: 0 14px;
  border: 1px solid var(--line);
  border-radius: 6px;
  background: transparent;
  color: inherit;
  font: inherit;
}
#${ELEMENTS.cancel} { margin-left: auto; }
#${ELEMENTS.submit} { border-color: var(--accent); background: var(--accent); color: var(--on-accent); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
`;

/** Its policy lets nothing in but the style, whatever text is put there later. */
export function promptPage(theme: PromptTheme): string {
  const { card, text, soft, line, accent, onAccent, alert } = PROMPT_COLORS[theme];
  const variables = `:root { color-scheme: ${theme}; --card: ${card}; --text: ${text}; --soft: ${soft}; --line: ${line}; --accent: ${accent}; --on-accent: ${onAccent}; --alert: ${alert}; }`;
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<style>${variables}${STYLE}</style>
<p class="context">Connecting to <span id="${ELEMENTS.label}"></span></p>
<h1 id="${ELEMENTS.title}"></h1>
<p id="${ELEMENTS.message}"></p>
<input id="${ELEMENTS.answer}" type="password" maxlength="${MAX_ANSWER_BYTES}" autocomplete="off"
  aria-labelledby="${ELEMENTS.title}" aria-describedby="${ELEMENTS.message}">
<p class="notes" id="${ELEMENTS.retry}" hidden>Asked again: your last answer may not have worked.</p>
<footer>
  <p class="notes" id="${ELEMENTS.tooLong}" role="alert" hidden>That's too long.</p>
  <button id="${ELEMENTS.cancel}" type="button">Cancel</button>
  <button id="${ELEMENTS.submit}" type="button">Continue</button>
</footer>`;
}
