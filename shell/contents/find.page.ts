/** The state of a search, which stays in the isolated world of these functions. */
interface Found {
  foundRanges?: Range[];
  foundStyle?: CSSStyleSheet;
}

/** Highlights all matches, and returns their number. */
function markMatches(text: string, matchCase: boolean): number {
  // Applied to both the wanted text and the page's text, so that they are compared alike.
  const fold = (value: string) => (matchCase ? value : value.toLowerCase());
  const ranges = textBlocks().flatMap((nodes) => {
    const starts: number[] = [];
    const joined = nodes.reduce((before, node) => {
      starts.push(before.length);
      return before + node.data;
    }, '');
    // Turns an offset in the joined text into a node and an offset in it. For the nodes "one ",
    // "Wo" and "rd" the starts are 0, 4 and 6, so offset 7 is offset 1 in "rd".
    const placeOf = (offset: number): [Text, number] => {
      const index = starts.findLastIndex((start) => start <= offset);
      return [nodes[index] as Text, offset - (starts[index] as number)];
    };
    const found: Range[] = [];
    const wanted = fold(text);
    const within = fold(joined);
    // Goes on after the whole match, so matches don't overlap: "aa" is found in "aaaa" at 0 and 2.
    // An empty text would never end this loop.
    for (let at = within.indexOf(wanted); at >= 0; at = within.indexOf(wanted, at + text.length)) {
      const range = document.createRange();
      range.setStart(...placeOf(at));
      // Looks up the last matched character and ends after it. The offset behind the match could
      // already belong to the next node.
      const [last, offset] = placeOf(at + text.length - 1);
      range.setEnd(last, offset + 1);
      found.push(range);
    }
    return found;
  });
  (globalThis as Found).foundRanges = ranges;
  paint('found', ranges);
  // Clears the active match of an earlier search, until showMatch sets the new one.
  paint('found-active', []);
  return ranges.length;
}

/** Scrolls to a match and highlights it. Returns its place in the view. */
function showMatch(index: number) {
  // An index outside this frame's matches gives no range, which clears the active highlight and
  // returns a rectangle of zeros.
  const range = (globalThis as Found).foundRanges?.[index];
  paint('found-active', range ? [range] : []);
  // Scrolls before measuring, as the rectangle is relative to the viewport.
  range?.startContainer.parentElement?.scrollIntoView({ block: 'nearest' });
  const { x = 0, y = 0, width = 0, height = 0 } = range?.getBoundingClientRect() ?? {};
  return { x, y, width, height };
}

/** Removes all highlights. A match may stay selected. */
function endFind(kept: number, isActivated: boolean): void {
  // Taken before the list is deleted. An index of -1 keeps nothing.
  const range = (globalThis as Found).foundRanges?.[kept];
  delete (globalThis as Found).foundRanges;
  for (const name of ['found', 'found-active']) CSS.highlights.delete(name);
  if (!range) return;
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
  if (isActivated) range.startContainer.parentElement?.closest('a')?.click();
}

/** The visible text nodes, grouped by block, as a match can't extend over two blocks. */
function textBlocks(): Text[][] {
  const blocks = new Map<Element, Text[]>();
  const walker = document.createTreeWalker(document, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    // Also leaves out the text of scripts and styles, which normally aren't displayed.
    if (!node.parentElement?.checkVisibility()) continue;
    let block: Element = node.parentElement;
    // Climbs out of inline elements, so the text of a <b> is joined with that of the paragraph
    // around it.
    while (getComputedStyle(block).display.startsWith('inline') && block.parentElement) {
      block = block.parentElement;
    }
    // The map keeps the order in which blocks were first met, so matches are numbered by it.
    blocks.set(block, [...(blocks.get(block) ?? []), node]);
  }
  return [...blocks.values()];
}

function paint(name: 'found' | 'found-active', ranges: Range[]): void {
  const globals = globalThis as Found;
  if (!globals.foundStyle) {
    globals.foundStyle = new CSSStyleSheet();
    globals.foundStyle.replaceSync(`
      ::highlight(found) { background: #ffec85; color: black }
      ::highlight(found-active) { background: #ff9632; color: black }`);
    document.adoptedStyleSheets.push(globals.foundStyle);
  }
  // Replaces the highlight of that name, so an empty list removes the old one.
  CSS.highlights.set(name, new Highlight(...ranges));
}
