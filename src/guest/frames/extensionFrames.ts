/** How frames of browser extensions are treated for callers that know of Chromium's built-in PDF viewer. */
import type { StitchedFrameNode } from './frameTree.ts';

const EXTENSION_SCHEME = 'chrome-extension';
const EXTENSION_RE = new RegExp(`^((blob|filesystem):)?${EXTENSION_SCHEME}:`, 'i');
export const BUILTIN_PDF_VIEWER_RE = new RegExp(
  `^${EXTENSION_SCHEME}://mhjfbmdgcfjbbpaeojofohoefgiehjai(/|$)`,
  'i',
);

export const EXTENSION_REFUSAL = `ERR_DISALLOWED_URL: Cannot execute in ${EXTENSION_SCHEME}: frame`;

export interface FrameFence {
  isExtensionUrl(url: string): boolean;
  /** Whether the child frame is left out of the listing, with all frames in it. */
  prunesChild(parent: StitchedFrameNode, child: StitchedFrameNode): boolean;
}

export const NO_FENCE: FrameFence = { isExtensionUrl: () => false, prunesChild: () => false };

/** Leaves out the frame of the PDF viewer: the frame around it already has the document's address and position. */
export const PDF_UNMASK_FENCE: FrameFence = {
  isExtensionUrl: (url) => EXTENSION_RE.test(url.trim()),
  prunesChild: ({ mimeType }, { url }) =>
    mimeType.trim().toLowerCase() === 'application/pdf' && BUILTIN_PDF_VIEWER_RE.test(url.trim()),
};
