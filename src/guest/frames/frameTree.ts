/**
 * The frames of a guest as one tree. Each process knows only its own: a frame of another site is missing
 * from the tree of its parent's session and stands at the top of its own.
 */
import type { Protocol } from 'devtools-protocol';
import type { WebContents, WebFrameMain } from 'electron';
import { within } from '../../util/within.ts';
import type { FrameSessions } from '../frameSessions.ts';
import { hasLiveFrames } from '../liveFrames.ts';

/** A frame that stands still for longer counts as not there. */
const FRAME_ANSWER_LIMIT_MS = 1_500;

export interface StitchedFrameNode {
  id: string;
  /** Of the document that stands there now. */
  loaderId: string;
  parentId: string;
  url: string;
  securityOrigin: string;
  name: string;
  mimeType: string;
  /** Of the process that runs the frame's document. "" is the guest's own session. */
  execSid: string;
  /** Of the process that runs the document around it, where the frame's element is. */
  ownerSid: string;
  children: StitchedFrameNode[];
}

export interface SessionTree {
  sessionId: string;
  parentSessionId: string;
  tree: Protocol.Page.FrameTree;
}

/** The main frame with all others below it. Nothing when the page can't tell. */
export async function collectTree(
  guest: WebContents,
  sessions: FrameSessions,
): Promise<StitchedFrameNode | undefined> {
  const own = { sessionId: '', parentSessionId: '' };
  const readings = [own, ...sessions.all.values()].map(
    async ({ sessionId, parentSessionId }): Promise<SessionTree | undefined> => {
      try {
        const reading = sessions.send(sessionId, 'Page.getFrameTree');
        const read = await (sessionId ? within(FRAME_ANSWER_LIMIT_MS, reading) : reading);
        return read && { sessionId, parentSessionId, tree: read.frameTree };
      } catch {
        // A frame that goes away meanwhile takes its tree along.
        return undefined;
      }
    },
  );
  const [root, ...others] = await Promise.all(readings);
  const trees = others.filter((tree) => tree !== undefined);
  const main = root && stitchFrameTree(root.tree, trees);
  if (!main || !hasLiveFrames(guest)) return undefined;
  correctOrigins([main], [guest.mainFrame]);
  return main;
}

/**
 * The protocol reads a frame's origin off its address, which is wrong for sandboxed and blank frames. The
 * application knows better, but by other ids: frames are found there by their parents and addresses. All
 * that can't be told apart are looked up at once, since there may be a thousand of them.
 */
function correctOrigins(alike: StitchedFrameNode[], known: WebFrameMain[]): void {
  const [origin, ...others] = new Set(known.map((frame) => frame.origin));
  if (origin !== undefined && others.length === 0) {
    for (const node of alike) node.securityOrigin = origin;
  }
  const inside = known.flatMap(({ frames }) => frames).filter((frame) => !frame.isDestroyed());
  const knownByDocument = Map.groupBy(inside, documentOf);
  const children = alike.flatMap((node) => node.children);
  for (const [document, nodes] of Map.groupBy(children, documentOf)) {
    correctOrigins(nodes, knownByDocument.get(document) ?? []);
  }
}
const documentOf = ({ url }: { url: string }) => url.replace(/#.*$/s, '') || 'about:blank';

export function stitchFrameTree(
  root: Protocol.Page.FrameTree,
  trees: SessionTree[],
): StitchedFrameNode | undefined {
  const seen = new Set<string>();
  const treeOfFrame = new Map(trees.map((each) => [each.tree.frame.id, each]));

  const build = (
    { frame, childFrames = [] }: Protocol.Page.FrameTree,
    execSid: string,
    parent: { id: string; execSid: string } | undefined,
  ): StitchedFrameNode | undefined => {
    const { id, loaderId, url, securityOrigin, name = '', mimeType } = frame;
    if (seen.has(id)) return undefined;
    const own = treeOfFrame.get(id);
    if (own && own.sessionId !== execSid) return build(own.tree, own.sessionId, parent);
    seen.add(id);
    const parentId = frame.parentId ?? parent?.id ?? '';
    const ownerSid = parent?.execSid ?? '';
    const node = { id, loaderId, parentId, url, securityOrigin, name, mimeType, execSid, ownerSid };
    const isTop = parent?.execSid !== execSid;
    const apart = trees.filter(({ tree, parentSessionId }) =>
      tree.frame.parentId ? tree.frame.parentId === id : isTop && parentSessionId === execSid,
    );
    const children = [...childFrames, ...apart.map(({ tree }) => tree)];
    return {
      ...node,
      children: children.flatMap((child) => build(child, execSid, node) ?? []),
    };
  };
  return build(root, '', undefined);
}

/** From the main frame down to the one of that id. Empty when it isn't there. */
export function findFrameChain(node: StitchedFrameNode, frameId: string): StitchedFrameNode[] {
  if (node.id === frameId) return [node];
  for (const child of node.children) {
    const chain = findFrameChain(child, frameId);
    if (chain.length > 0) return [node, ...chain];
  }
  return [];
}
