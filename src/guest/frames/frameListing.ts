/** Lists a guest's frames of other origins for the Hub page, with their positions. */
import { pageFunction } from '../../util/pageCall.ts';
import type { FrameSessions } from '../frameSessions.ts';
import type { FrameFence } from './extensionFrames.ts';
import {
  extractFrameOrigin,
  isOpaqueOrigin,
  isProtectedIdpFrameUrl,
  redactFrameUrl,
} from './framePolicy.ts';
import type { StitchedFrameNode } from './frameTree.ts';
import type { FrameWorlds } from './frameWorlds.ts';
import {
  composeFrameViewportRect,
  type DomPath,
  type FrameViewportRect,
  isValidDomPath,
  type OwnerGeometry,
} from './ownerGeometry.ts';

export interface GuestFrameTree {
  mainFrameId: string;
  mainUrl: string;
  mainOrigin: string;
  /** Each frame comes before the frames within it. */
  frames: GuestFrameEntry[];
}

export interface GuestFrameEntry {
  frameId: string;
  /** The direct parent, which may be a frame of the same origin and so missing from the list. */
  parentFrameId: string;
  url: string;
  /** "null" for an opaque origin, empty for an unknown one. */
  origin: string;
  name: string;
  isCrossOrigin: true;
  isProtectedIdp: boolean;
  /** The listed frame in whose document `ownerDomPath` begins. Empty for the page itself. */
  ownerContextFrameId: string;
  ownerDomPath?: DomPath;
  /** The frame's position in the page's viewport. */
  viewportRect?: FrameViewportRect;
}

export const EMPTY_FRAME_TREE: GuestFrameTree = {
  mainFrameId: '',
  mainUrl: '',
  mainOrigin: '',
  frames: [],
};

/** UTF-16 code units kept of a frame's name and address, which pages can make of any length. */
const MAX_TEXT_LENGTH = 1_024;

/** A document together with its frames of the same origin. Positions of further frames are relative to it. */
interface Scope {
  frameId: string;
  origin: string;
  rect: FrameViewportRect;
}

const UNBOUNDED_ROOT_RECT: FrameViewportRect = {
  x: 0,
  y: 0,
  width: 1e9,
  height: 1e9,
  visible: true,
};

export const isNodeIdp = ({ url, securityOrigin }: StitchedFrameNode) =>
  isProtectedIdpFrameUrl(url) || isProtectedIdpFrameUrl(securityOrigin);
export const isExtensionNode = ({ url, securityOrigin }: StitchedFrameNode, fence: FrameFence) =>
  fence.isExtensionUrl(url) || fence.isExtensionUrl(securityOrigin);

export class FrameListing {
  readonly #sessions: FrameSessions;
  readonly #worlds: FrameWorlds;
  readonly #fence: FrameFence;
  readonly #frames: GuestFrameEntry[] = [];

  constructor(sessions: FrameSessions, worlds: FrameWorlds, fence: FrameFence) {
    this.#sessions = sessions;
    this.#worlds = worlds;
    this.#fence = fence;
  }

  async list(main: StitchedFrameNode, mainOrigin: string): Promise<GuestFrameTree> {
    await this.#walk(main, { frameId: '', origin: mainOrigin, rect: await this.#rootRect() });
    const { id: mainFrameId, url } = main;
    return {
      mainFrameId,
      mainUrl: redactFrameUrl(url).slice(0, MAX_TEXT_LENGTH),
      mainOrigin,
      frames: this.#frames,
    };
  }

  async #walk(node: StitchedFrameNode, scope: Scope): Promise<void> {
    for (const child of node.children) {
      if (this.#fence.prunesChild(node, child)) continue;
      const origin = extractFrameOrigin(child.securityOrigin, child.url);
      const isOpaque = isOpaqueOrigin(child.securityOrigin);
      const isProtectedIdp = isNodeIdp(child);
      const isOfScope = origin !== '' && origin === scope.origin && child.execSid === node.execSid;
      if (isOfScope && !isOpaque && !isProtectedIdp) {
        await this.#walk(child, scope);
        continue;
      }
      const geometry = await this.#resolveOwnerGeometry(node, child);
      const rect = geometry && composeFrameViewportRect(scope.rect, geometry.rect);
      this.#frames.push({
        frameId: child.id,
        parentFrameId: child.parentId,
        url: isProtectedIdp
          ? origin || extractFrameOrigin('', child.url)
          : redactFrameUrl(child.url).slice(0, MAX_TEXT_LENGTH),
        origin: origin || (isOpaque ? 'null' : ''),
        name: child.name.slice(0, MAX_TEXT_LENGTH),
        isCrossOrigin: true,
        isProtectedIdp,
        ownerContextFrameId: scope.frameId,
        ...(geometry && { ownerDomPath: geometry.domPath, viewportRect: rect }),
      });
      if (isProtectedIdp || isExtensionNode(child, this.#fence)) continue;
      const unseen = { ...scope.rect, width: 0, height: 0, visible: false };
      await this.#walk(child, { frameId: child.id, origin, rect: rect ?? unseen });
    }
  }

  /** Measures the element that holds the frame, in the renderer process of the document around it. */
  async #resolveOwnerGeometry(
    parent: StitchedFrameNode,
    child: StitchedFrameNode,
  ): Promise<OwnerGeometry | undefined> {
    const { ownerSid, id: frameId } = child;
    const sessions = this.#sessions;
    try {
      const owner = await sessions.send(ownerSid, 'DOM.getFrameOwner', { frameId });
      const { backendNodeId } = owner;
      return await this.#worlds.withWorld(parent.id, {
        isRepeatable: true,
        findPlace: async () => ({ sessionId: ownerSid, loaderId: parent.loaderId }),
        run: async (sessionId, executionContextId) => {
          const node = { backendNodeId, executionContextId };
          const { object } = await sessions.send(sessionId, 'DOM.resolveNode', node);
          const objectId = object.objectId ?? '';
          try {
            const { result } = await sessions.send(sessionId, 'Runtime.callFunctionOn', {
              objectId,
              functionDeclaration: pageFunction('frameOwner'),
              returnByValue: true,
            });
            return geometryOf(result.value);
          } finally {
            sessions.send(sessionId, 'Runtime.releaseObject', { objectId }).catch(() => {});
          }
        },
      });
    } catch {
      // The frame is going away, or its element can't be measured.
      return undefined;
    }
  }

  async #rootRect(): Promise<FrameViewportRect> {
    try {
      const metrics = await this.#sessions.send('', 'Page.getLayoutMetrics');
      const viewport = metrics.cssLayoutViewport ?? metrics.layoutViewport;
      const { clientWidth: width, clientHeight: height } = viewport;
      return { x: 0, y: 0, width, height, visible: width >= 1 && height >= 1 };
    } catch {
      return UNBOUNDED_ROOT_RECT;
    }
  }
}

/** Checks the measurement, since the page can influence what its elements report. */
function geometryOf(value: OwnerGeometry | undefined): OwnerGeometry | undefined {
  if (!value || !isValidDomPath(value.domPath)) return undefined;
  const { x, y, width, height, visible } = value.rect;
  if (![x, y, width, height].every(Number.isFinite)) return undefined;
  const rect = { x, y, width: Math.max(0, width), height: Math.max(0, height), visible };
  return { domPath: value.domPath, rect };
}
