/** Reads what a page asks for in `window.open`, and makes the title of its popup. */
import type { HandlerDetails } from 'electron';
import { extractHttpOrigin, isBlankPopupUrl } from '../urls/webOrigins.ts';

/** Size of popups, in DIP. */
const POPUP_SIZE = {
  width: { usual: 520, min: 360, max: 1280 },
  height: { usual: 680, min: 400, max: 960 },
} as const;

/** Whether the page asks for a window of its own rather than a new tab. */
export function isPopupWindowRequest({
  url,
  features,
}: Pick<HandlerDetails, 'url' | 'features'>): boolean {
  if (/\b(width|height|left|top)\s*=\s*[-+]?\d/i.test(features)) return true;
  const [word, value] = /\bpopup\b(?:\s*=\s*(\w+))?/i.exec(features) ?? [];
  if (word) return !/^(0|no|false)$/i.test(value ?? '');
  // The page keeps a reference to a blank window, and fills it by script.
  return isBlankPopupUrl(url) && !/\b(noopener|noreferrer)\b/i.test(features);
}

export const parsePopupWindowDimensions = (features: string) => ({
  width: sizeIn(features, 'width'),
  height: sizeIn(features, 'height'),
});

function sizeIn(features: string, side: keyof typeof POPUP_SIZE): number {
  const { usual, min, max } = POPUP_SIZE[side];
  const wanted = new RegExp(`\\b${side}\\s*=\\s*(\\d+)`, 'i').exec(features)?.[1];
  return wanted === undefined ? usual : Math.min(Math.max(Number(wanted), min), max);
}

/** A popup has no address bar: its title always begins with where its page comes from. */
export function formatPopupWindowTitle(url: string, pageTitle = '', securityLabel = ''): string {
  const origin = `[${extractHttpOrigin(url) ?? 'about:blank'}]`;
  const prefix = securityLabel ? `${securityLabel} ${origin}` : origin;
  const title = pageTitle.trim();
  if (!title || title === prefix) return prefix;
  return title.startsWith(`${prefix} `) ? title : `${prefix} ${title}`;
}
