/** Types of inputs that open a native picker. Inputs with a list of suggestions open one, too. */
const PICKER_INPUT_TYPES = [
  ...['date', 'time', 'datetime-local', 'month', 'week'],
  ...['color', 'file'],
];

/**
 * Closes the native popup of the focused control by taking the focus from it. Returns whether there was such a
 * control.
 */
export function run(onlyPopupControls: boolean): boolean {
  const focused = deepestFocusedIn(document) as HTMLElement | undefined;
  if (!focused?.blur || (onlyPopupControls && !opensNativePopup(focused))) return false;
  focused.blur();
  return true;
}

/** Finds the focused element, also within open shadow roots and frames of the same origin. */
function deepestFocusedIn(root: Document): Element | undefined {
  let focused = focusedIn(root);
  const seen = new Set<Element>();
  while (focused && !seen.has(focused)) {
    seen.add(focused);
    const { contentDocument } = focused as HTMLIFrameElement;
    const inner: Element | null | undefined =
      focused.shadowRoot?.activeElement ?? (contentDocument && focusedIn(contentDocument));
    focused = inner ?? focused;
  }
  return focused;
}

/** The focused element of the root. Undefined when only the body has the focus. */
function focusedIn({ activeElement, body, documentElement }: Document): Element | undefined {
  const isNone = activeElement === body || activeElement === documentElement;
  return isNone ? undefined : (activeElement ?? undefined);
}

/** Checks names instead of classes, as elements of frames are instances of other classes. */
function opensNativePopup(element: Element): boolean {
  if (element.localName === 'select') {
    const { multiple, size } = element as HTMLSelectElement;
    return !multiple && size <= 1;
  }
  if (element.localName !== 'input') return false;
  const { list, type } = element as HTMLInputElement;
  return element.hasAttribute('list') || list !== null || PICKER_INPUT_TYPES.includes(type);
}
