interface ConfigLine {
  /** The keyword in lower case. */
  keyword: string;
  args: string[];
}

/** Splits a line as ssh does. Undefined for comments and lines without valid arguments. */
export function parseConfigLine(line: string): ConfigLine | undefined {
  const match = /^[ \t]*([^ \t="]+)[ \t]*=?[ \t]*(.*)$/s.exec(withoutTrailingBlanks(line));
  const [, keyword = '#', text = ''] = match ?? [];
  if (keyword.startsWith('#')) return undefined;
  const args = splitArgs(text);
  return args?.length ? { keyword: keyword.toLowerCase(), args } : undefined;
}

const TRAILING_BLANKS = ' \t\r\f\v';

/** Uses no regular expression, which would take quadratic time on long runs of blanks. */
function withoutTrailingBlanks(line: string): string {
  let end = line.length;
  while (end > 0 && TRAILING_BLANKS.includes(line.charAt(end - 1))) end--;
  return line.slice(0, end);
}

const isBlank = (char: string) => char === ' ' || char === '\t';

/** Splits a text into arguments as ssh does. Undefined if a quotation isn't closed. */
export function splitArgs(text: string): string[] | undefined {
  const args: string[] = [];
  let at = 0;
  while (at < text.length) {
    if (isBlank(text.charAt(at))) {
      at++;
      continue;
    }
    if (text[at] === '#') break;
    let arg = '';
    let quote = '';
    for (; at < text.length; at++) {
      const char = text.charAt(at);
      const next = text.charAt(at + 1);
      const escapes = next !== '' && (`"'\\`.includes(next) || (next === ' ' && !quote));
      if (char === '\\' && escapes) {
        arg += next;
        at++;
      } else if (quote) {
        if (char === quote) quote = '';
        else arg += char;
      } else if (isBlank(char)) {
        break;
      } else if (char === '"' || char === "'") {
        quote = char;
      } else {
        arg += char;
      }
    }
    if (quote) return undefined;
    args.push(arg);
  }
  return args;
}
