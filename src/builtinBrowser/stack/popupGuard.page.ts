import { SHOW_PICKER_EVENT } from '../../guest/scripts/frameMessages.ts';

/**
 * Flags in the isolated world, which other scripts of the application share. The listeners read them at
 * each event.
 */
interface GuardFlags {
  __wcvSuppressNativePopups?: boolean;
  /** File choosers are intercepted, so they don't open the system's. */
  __wcvAllowInterceptedFileChooser?: boolean;
  __wcvPopupGuardInstalled?: boolean;
}

const DATE_LIKE_TYPES = ['date', 'time', 'datetime-local', 'month', 'week'];

/** Keeps the page from opening native popups, which would lie above the Hub page. */
export function run(suppress: boolean, allowFileChooser: boolean): void {
  const flags = window as GuardFlags;
  flags.__wcvSuppressNativePopups = suppress;
  flags.__wcvAllowInterceptedFileChooser = allowFileChooser;
  if (flags.__wcvPopupGuardInstalled) return;
  flags.__wcvPopupGuardInstalled = true;

  const inputType = (element: Element | null | undefined) =>
    element?.localName === 'input' ? (element as HTMLInputElement).type.toLowerCase() : '';
  const isBlockedPicker = (element: Element | null | undefined) => {
    const type = inputType(element);
    return type === 'color' || (type === 'file' && !flags.__wcvAllowInterceptedFileChooser);
  };
  const opensPicker = (target: Element | null) =>
    isBlockedPicker(target) || isBlockedPicker(target?.closest('label')?.control);
  const cancel = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  const onClick = (event: Event) => {
    if (flags.__wcvSuppressNativePopups && opensPicker(targetOf(event))) cancel(event);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (!flags.__wcvSuppressNativePopups) return;
    const { key, altKey } = event;
    const target = targetOf(event);
    const isPress = key === ' ' || key === 'Enter';
    const opensDates = (key === 'ArrowDown' && altKey) || key === 'F4';
    if (isPress && opensPicker(target)) cancel(event);
    else if (opensDates && DATE_LIKE_TYPES.includes(inputType(target))) cancel(event);
  };
  const onShowPicker = (event: Event) => {
    const { detail: type } = event as CustomEvent<string>;
    const isAnswered = type === 'file' && flags.__wcvAllowInterceptedFileChooser;
    if (flags.__wcvSuppressNativePopups && !isAnswered) cancel(event);
  };
  const listen = () => {
    window.addEventListener(SHOW_PICKER_EVENT, onShowPicker, true);
    window.addEventListener('click', onClick, true);
    window.addEventListener('keydown', onKeyDown, true);
  };
  listen();
  // `document.open` removes all listeners.
  new MutationObserver(listen).observe(document, { childList: true });
}

/**
 * The element that an event is for, also within open shadow roots. Null for events of the document or
 * window.
 */
function targetOf(event: Event): Element | null {
  const node = (event.composedPath()[0] ?? event.target) as Node | null;
  return node?.nodeType === Node.ELEMENT_NODE ? (node as Element) : (node?.parentElement ?? null);
}
