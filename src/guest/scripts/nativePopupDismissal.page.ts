/** Inputs that open something of the system's, beside those that suggest values from a list. */
const PICKER_INPUT_TYPES = [
  ...['date', 'time', 'datetime-local', 'month', 'week'],
  ...['color', 'file'],
];

/**
 * Takes the focus from the control that has it, which closes what it has opened, and gives it to
 * nothing else. Tells whether there was one.
 */
export function run(onlyPopupControls: boolean): boolean {
  const focused = deepestFocusedIn(document) as HTMLElement | undefined;
  if (!focused?.blur || (onlyPopupControls && !opensNativePopup(focused))) return false;
  focused.blur();
  return true;
}

/** Looks through open shadow roots and frames of the same origin. */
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

/** A document whose body has the focus counts as one without any. */
function focusedIn({ activeElement, body, documentElement }: Document): Element | undefined {
  const isNone = activeElement === body || activeElement === documentElement;
  return isNone ? undefined : (activeElement ?? undefined);
}

/** Elements of frames belong to other classes of the same name. */
function opensNativePopup(element: Element): boolean {
  if (element.localName === 'select') {
    const { multiple, size } = element as HTMLSelectElement;
    return !multiple && size <= 1;
  }
  if (element.localName !== 'input') return false;
  const { list, type } = element as HTMLInputElement;
  return element.hasAttribute('list') || list !== null || PICKER_INPUT_TYPES.includes(type);
}
