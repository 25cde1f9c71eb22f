/** What callers that know of the engine's PDF viewer may see and enter of extensions' frames. */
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
  /** Whether the frame is left out with all below it. */
  prunesChild(parent: StitchedFrameNode, child: StitchedFrameNode): boolean;
}

export const NO_FENCE: FrameFence = { isExtensionUrl: () => false, prunesChild: () => false };

/** The frame around the viewer has the document's own address already, and the whole of its place. */
export const PDF_UNMASK_FENCE: FrameFence = {
  isExtensionUrl: (url) => EXTENSION_RE.test(url.trim()),
  prunesChild: ({ mimeType }, { url }) =>
    mimeType.trim().toLowerCase() === 'application/pdf' && BUILTIN_PDF_VIEWER_RE.test(url.trim()),
};
