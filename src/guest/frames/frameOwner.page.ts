import type { DomPath, OwnerGeometry } from './ownerGeometry.ts';

const MAX_STEPS = 512;

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** What is known of the frame's position while the walk goes from its element up to the top document. */
interface Sight {
  content: Box;
  /** The part of the frame that no ancestor has clipped. */
  clip: Box;
  visible: boolean;
  /** Set below a positioned element: ancestors up to its containing block don't clip it. */
  escape: 'none' | 'absolute' | 'fixed';
}

/**
 * Finds the position of a frame's element in the topmost document that can be reached from here, and whether
 * any part of it is visible.
 */
export function run(owner: Element): OwnerGeometry | undefined {
  if (!owner?.isConnected || !isElement(owner)) return undefined;
  const content = contentBoxOf(owner);
  const visible = isAnythingLeft(content) && !isScaled(owner);
  const sight: Sight = { content, clip: { ...content }, visible, escape: 'none' };
  const path: DomPath = [];
  let node: Node = owner;
  for (let count = 0; count < MAX_STEPS; count++) {
    if (isElement(node)) passElement(sight, node, node === owner);
    const view = isDocument(node) && node.defaultView;
    if (view) {
      const frame = leaveDocument(sight, view);
      if (!frame) return { domPath: path.reverse(), rect: rectOf(sight) };
      path.push({ kind: 'frame' });
      node = frame;
    } else if (isShadowRoot(node)) {
      path.push({ kind: 'shadow' });
      node = node.host;
    } else {
      const parent: Node | null = node.parentNode;
      if (!parent) return undefined;
      path.push({ kind: 'child', index: [...parent.childNodes].indexOf(node as ChildNode) });
      node = parent;
    }
  }
  return undefined;
}

function passElement(sight: Sight, element: Element, isOwner: boolean): void {
  const style = styleOf(element);
  if (isHidden(element, style)) sight.visible = false;
  const position = style?.position || 'static';
  const isContainingBlock = sight.escape === 'absolute' && position !== 'static';
  if (!isOwner && !isRootOrBody(element) && (sight.escape === 'none' || isContainingBlock)) {
    sight.escape = 'none';
    clipByOverflow(sight.clip, element, style);
  }
  if (position === 'fixed') sight.escape = 'fixed';
  else if (position === 'absolute' && sight.escape !== 'fixed') sight.escape = 'absolute';
}

/** Converts to the coordinates of the document around this one, and returns the frame's element there. */
function leaveDocument(sight: Sight, view: Window): Element | null {
  narrow(sight.clip, { left: 0, top: 0, right: view.innerWidth, bottom: view.innerHeight });
  const frame = frameElementOf(view);
  if (!frame) return null;
  const { width, height } = frame.getBoundingClientRect();
  if (width < 1 || height < 1 || isScaled(frame)) sight.visible = false;
  const { left, top } = contentBoxOf(frame);
  sight.content = moved(sight.content, left, top);
  sight.clip = moved(sight.clip, left, top);
  sight.escape = 'none';
  return frame;
}

const rectOf = ({ content, clip, visible }: Sight) => ({
  x: content.left,
  y: content.top,
  width: content.right - content.left,
  height: content.bottom - content.top,
  visible: visible && isAnythingLeft(clip),
});

const isAnythingLeft = ({ left, top, right, bottom }: Box) =>
  right - left >= 1 && bottom - top >= 1;

/** The content box of an element: its bounds without borders and paddings. */
function contentBoxOf(element: Element): Box {
  const style = styleOf(element);
  const bounds = element.getBoundingClientRect();
  const { clientWidth, clientHeight } = element;
  const borderLeft = element.clientLeft || pixels(style?.borderLeftWidth);
  const borderTop = element.clientTop || pixels(style?.borderTopWidth);
  const [paddingLeft, paddingTop] = [pixels(style?.paddingLeft), pixels(style?.paddingTop)];
  const innerWidth = clientWidth || bounds.width - borderLeft - pixels(style?.borderRightWidth);
  const innerHeight = clientHeight || bounds.height - borderTop - pixels(style?.borderBottomWidth);
  const left = bounds.left + borderLeft + paddingLeft;
  const top = bounds.top + borderTop + paddingTop;
  return {
    left,
    top,
    right: left + Math.max(0, innerWidth - paddingLeft - pixels(style?.paddingRight)),
    bottom: top + Math.max(0, innerHeight - paddingTop - pixels(style?.paddingBottom)),
  };
}

function isHidden(element: Element, style: CSSStyleDeclaration | undefined): boolean {
  if (element.hasAttribute('hidden')) return true;
  if (!style) return false;
  return style.display === 'none' || style.visibility === 'hidden' || !isOnlyMoved(style);
}

/** Whether the element's transforms move it without scaling or rotating it. */
function isOnlyMoved({ scale, rotate, transform }: CSSStyleDeclaration): boolean {
  if (isSet(scale) && !scale.split(' ').every((factor) => isNear(Number.parseFloat(factor), 1))) {
    return false;
  }
  if (isSet(rotate) && !/^[-+]?0(\.0+)?(deg|rad|grad|turn)?$/.test(rotate)) return false;
  if (!isSet(transform)) return true;
  const [, kind, list = ''] = /^(matrix|matrix3d)\((.*)\)$/.exec(transform) ?? [];
  const numbers = list.split(',').map(Number);
  const unmoved = kind === 'matrix' ? FLAT_IDENTITY : IDENTITY;
  return (
    numbers.length === unmoved.length &&
    numbers.every((number, at) => {
      const expected = unmoved[at];
      return expected === undefined ? Number.isFinite(number) : isNear(number, expected);
    })
  );
}
/** Matrix members that only move the element may have any value. */
const ANY = undefined;
const FLAT_IDENTITY = [1, 0, 0, 1, ANY, ANY];
const IDENTITY = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, ANY, ANY, ANY, 1];

const isSet = (value: string) => Boolean(value) && value !== 'none';
const isNear = (number: number, expected: number) => Math.abs(number - expected) <= 0.001;

/**
 * Whether the element or an ancestor is scaled: layout sizes ignore transforms, bounding rectangles include
 * them.
 */
function isScaled(element: Element): boolean {
  const { offsetWidth, offsetHeight } = element as HTMLElement;
  const { width, height } = element.getBoundingClientRect();
  const differs = (laidOut: number, shown: number) => laidOut > 0 && Math.abs(laidOut - shown) > 1;
  return differs(offsetWidth, width) || differs(offsetHeight, height);
}

function clipByOverflow(clip: Box, element: Element, style: CSSStyleDeclaration | undefined): void {
  if (!style || style.display === 'inline' || style.display === 'contents') return;
  const bounds = element.getBoundingClientRect();
  const left = bounds.left + element.clientLeft;
  const top = bounds.top + element.clientTop;
  narrow(clip, {
    ...(style.overflowX !== 'visible' && { left, right: left + element.clientWidth }),
    ...(style.overflowY !== 'visible' && { top, bottom: top + element.clientHeight }),
  });
}

function narrow(box: Box, to: Partial<Box>): void {
  box.left = Math.max(box.left, to.left ?? box.left);
  box.top = Math.max(box.top, to.top ?? box.top);
  box.right = Math.min(box.right, to.right ?? box.right);
  box.bottom = Math.min(box.bottom, to.bottom ?? box.bottom);
}

const moved = ({ left, top, right, bottom }: Box, x: number, y: number): Box => ({
  left: left + x,
  top: top + y,
  right: right + x,
  bottom: bottom + y,
});

/**
 * The element that holds the window's frame. Null for the top document, and where a frame of another origin is
 * around it.
 */
function frameElementOf(view: Window): Element | null {
  try {
    return view.frameElement;
  } catch {
    return null;
  }
}

/** Elements of other documents are instances of other classes, so `instanceof` can't tell them. */
const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE;
const isDocument = (node: Node): node is Document => node.nodeType === Node.DOCUMENT_NODE;
const isShadowRoot = (node: Node): node is ShadowRoot =>
  node.nodeType === Node.DOCUMENT_FRAGMENT_NODE && 'host' in node;
const isRootOrBody = (element: Element) =>
  element === element.ownerDocument.documentElement || element === element.ownerDocument.body;
const styleOf = (element: Element) =>
  element.ownerDocument.defaultView?.getComputedStyle(element) ?? undefined;
const pixels = (value: string | undefined) => Number.parseFloat(value ?? '') || 0;
