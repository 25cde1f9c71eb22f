import { ELEMENT_IDS, MAX_ANSWER_BYTES, type SshPromptPayload } from './promptMessages.ts';

/** Width of the prompt window's page, in pixels. */
export const PAGE_WIDTH = 440;
/** Height of the page, in pixels, above which the prompt's text scrolls. */
const MAX_PAGE_HEIGHT = 420;

/** Characters of the title in a line. A low estimate, since the text may get too much room but not too little. */
const TITLE_COLUMNS = 38;
/** Characters of the prompt's text in a line. Its font is smaller than that of the title. */
const MESSAGE_COLUMNS = 52;
/** Characters of double width, such as those of East Asian scripts. */
const WIDE_CHARS =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6]/g;

/** Height that the page needs for a prompt, in pixels: the sum of its rows in `STYLE`. */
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

/** Number of lines that a text takes. It wraps at spaces, and within words that are longer than a line. */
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

/** Colours of the prompt window, by theme. */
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
#${ELEMENT_IDS.message} {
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
#${ELEMENT_IDS.retry} { flex: none; margin-top: 8px; }
footer { flex: none; display: flex; align-items: center; gap: 8px; margin-top: 20px; }
#${ELEMENT_IDS.tooLong} { color: var(--alert); }
button {
  height: 32px;
  padding: 0 14px;
  border: 1px solid var(--line);
  border-radius: 6px;
  background: transparent;
  color: inherit;
  font: inherit;
}
#${ELEMENT_IDS.cancel} { margin-left: auto; }
#${ELEMENT_IDS.submit} { border-color: var(--accent); background: var(--accent); color: var(--on-accent); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
`;

/** The HTML of the prompt window. Its content security policy allows no scripts, whatever the host's texts contain. */
export function promptPage(theme: PromptTheme): string {
  const { card, text, soft, line, accent, onAccent, alert } = PROMPT_COLORS[theme];
  const variables = `:root { color-scheme: ${theme}; --card: ${card}; --text: ${text}; --soft: ${soft}; --line: ${line}; --accent: ${accent}; --on-accent: ${onAccent}; --alert: ${alert}; }`;
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<style>${variables}${STYLE}</style>
<p class="context">Connecting to <span id="${ELEMENT_IDS.label}"></span></p>
<h1 id="${ELEMENT_IDS.title}"></h1>
<p id="${ELEMENT_IDS.message}"></p>
<input id="${ELEMENT_IDS.answer}" type="password" maxlength="${MAX_ANSWER_BYTES}" autocomplete="off"
  aria-labelledby="${ELEMENT_IDS.title}" aria-describedby="${ELEMENT_IDS.message}">
<p class="notes" id="${ELEMENT_IDS.retry}" hidden>Asked again: your last answer may not have worked.</p>
<footer>
  <p class="notes" id="${ELEMENT_IDS.tooLong}" role="alert" hidden>That's too long.</p>
  <button id="${ELEMENT_IDS.cancel}" type="button">Cancel</button>
  <button id="${ELEMENT_IDS.submit}" type="button">Continue</button>
</footer>`;
}
