/** Reports where the user wants a context menu and on what, unless the page prevents it. */
function watchContextMenus(_ask: unknown, binding: string): void {
  // The caller passes the name of a global function that takes a single string, which is why the
  // menu is sent as JSON.
  const globals = globalThis as unknown as Record<string, (message: string) => void>;
  const report = globals[binding] as (message: string) => void;
  addEventListener('contextmenu', (event) => {
    // Has to happen during the event, as `composedPath()` is empty once the event has been
    // dispatched.
    const menu = JSON.stringify(describe(event));
    // After all listeners of the page.
    setTimeout(() => {
      if (!event.defaultPrevented) report(menu);
    });
  });
}

function describe(event: PointerEvent) {
  // Runs from the innermost element outwards, so each `find` below gives the nearest match. For an
  // image within a link, both `media` and `link` are found.
  const path = event.composedPath().filter((node) => node instanceof Element);
  const [target] = path;
  const link = path.find((element) => element instanceof HTMLAnchorElement && element.href);
  const media = path.find(
    (element) => element instanceof HTMLImageElement || element instanceof HTMLMediaElement,
  );
  const field = path.find(
    (element) => element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement,
  );
  const isEditable =
    (field && !field.readOnly && !field.disabled) ||
    (target instanceof HTMLElement && target.isContentEditable);
  // Fields without a text selection, such as checkboxes, have null here. Both ends then become 0
  // and the selection is empty.
  const [from, to] = [field?.selectionStart ?? 0, field?.selectionEnd ?? 0];
  // The text selected in a field is cut from its value: `hello` with the ends 1 and 3 gives `el`.
  // Elsewhere the selection of the document counts.
  const selectionText = field ? field.value.slice(from, to) : `${getSelection() ?? ''}`;
  const hasSelection = selectionText !== '';
  const titled = path.find((element) => element instanceof HTMLElement && element.title);
  return {
    x: event.clientX,
    y: event.clientY,
    linkURL: link instanceof HTMLAnchorElement ? link.href : '',
    linkText: link?.textContent ?? '',
    srcURL: media?.currentSrc ?? '',
    mediaType: media?.localName.replace('img', 'image') ?? 'none',
    hasImageContents: media instanceof HTMLImageElement && media.naturalWidth > 0,
    altText: media instanceof HTMLImageElement ? media.alt : '',
    titleText: titled instanceof HTMLElement ? titled.title : '',
    isEditable: Boolean(isEditable),
    selectionText,
    editFlags: {
      canUndo: false,
      canRedo: false,
      canCut: hasSelection && Boolean(isEditable),
      canCopy: hasSelection,
      canPaste: Boolean(isEditable),
      canDelete: hasSelection && Boolean(isEditable),
      canSelectAll: true,
      canEditRichly: target instanceof HTMLElement && target.isContentEditable,
    },
  };
}
