/**
 * Removes the tag that marks for agents where a page's own content begins and ends: a page that could write it
 * would pass its text off as the application's.
 */
const NAME = 'untrusted_page_content';
const TAG_START_RE = new RegExp(`<\\s*(?:/\\s*)?${NAME}`, 'i');

/** States of the parser: how much of "<", "/" and the tag's name has been read, with blanks between them. */
const UNKNOWN = -1;
const OUTSIDE = 0;
const OPENED = 1;
const SLASHED = 2;
const NAMED = SLASHED + NAME.length;

/**
 * Removes all boundary tags, then those that formed where others were removed, and so on. A tag ends at the next
 * ">", or with its name if there is none. It takes linear time, however deep the tags are nested: after the first
 * round only the seams are read again, each as far as the parser's state changes.
 */
export function removeBoundaryTags(text: string): string {
  if (!TAG_START_RE.test(text)) return text;
  const end = text.length + 1;
  // The characters that are left, counted from 1, as a list that can be followed both ways.
  const next = Int32Array.from({ length: end + 1 }, (_, at) => at + 1);
  const previous = Int32Array.from({ length: end + 1 }, (_, at) => at - 1);
  const states = new Int8Array(end + 1).fill(UNKNOWN);
  states[0] = OUTSIDE;
  let noCloserFrom = end;

  const closerAfter = (nameEnd: number): number | undefined => {
    let at = nameEnd;
    while (at < noCloserFrom && text[at - 1] !== '>') at = next[at]!;
    if (at < noCloserFrom) return at;
    noCloserFrom = Math.min(noCloserFrom, nameEnd);
    return undefined;
  };
  /** Returns the place where the text before and after the tag now meets. */
  const removeTag = (nameEnd: number): number => {
    let first = nameEnd;
    while (text[first - 1] !== '<') first = previous[first]!;
    const [left, right] = [previous[first]!, next[closerAfter(nameEnd) ?? nameEnd]!];
    next[left] = right;
    previous[right] = left;
    return right;
  };

  let seams = [1];
  while (seams.length > 0) {
    const made: number[] = [];
    let at = 0;
    for (const seam of seams) {
      // This seam was already read or removed in this round.
      if (seam <= at) continue;
      at = seam;
      let state = states[previous[at]!]!;
      while (at < end) {
        state = stateAfter(state, text[at - 1]!);
        if (state === states[at]) break;
        states[at] = state;
        if (state === NAMED) {
          at = removeTag(at);
          made.push(at);
          state = OUTSIDE;
        } else at = next[at]!;
      }
    }
    seams = made;
  }

  let rest = '';
  for (let at = next[0]!; at < end; at = next[at]!) rest += text[at - 1];
  return rest;
}

function stateAfter(state: number, character: string): number {
  if (character === '<') return OPENED;
  if (state === OUTSIDE || state === NAMED) return OUTSIDE;
  if (state <= SLASHED && /\s/.test(character)) return state;
  if (state === OPENED && character === '/') return SLASHED;
  const letters = Math.max(0, state - SLASHED);
  return character.toLowerCase() === NAME[letters] ? SLASHED + letters + 1 : OUTSIDE;
}
