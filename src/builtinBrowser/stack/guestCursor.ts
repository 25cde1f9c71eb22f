/** Cursors whose name is the same for the engine and for CSS. */
const VALID_CSS_CURSORS = new Set([
  ...['alias', 'all-scroll', 'cell', 'col-resize', 'context-menu', 'copy', 'crosshair', 'e-resize'],
  ...['ew-resize', 'grab', 'grabbing', 'help', 'move', 'n-resize', 'ne-resize', 'nesw-resize'],
  ...['no-drop', 'none', 'not-allowed', 'ns-resize', 'nw-resize', 'nwse-resize', 'pointer'],
  ...['progress', 'row-resize', 's-resize', 'se-resize', 'sw-resize', 'text', 'vertical-text'],
  ...['w-resize', 'wait', 'zoom-in', 'zoom-out'],
]);

/** CSS cursors by the engine's names, where the two differ. The engine's "pointer" is the arrow. */
const ENGINE_CURSORS: Readonly<Record<string, string>> = {
  pointer: 'default',
  hand: 'pointer',
  ibeam: 'text',
  cross: 'crosshair',
  nodrop: 'no-drop',
  'drag-drop-none': 'no-drop',
  'drag-drop-copy': 'copy',
  'drag-drop-move': 'move',
  'drag-drop-link': 'alias',
};

export function mapGuestCursorToCss(type: unknown): string {
  const name = typeof type === 'string' ? type.trim().toLowerCase() : '';
  if (Object.hasOwn(ENGINE_CURSORS, name)) return ENGINE_CURSORS[name] ?? 'default';
  return VALID_CSS_CURSORS.has(name) ? name : 'default';
}
