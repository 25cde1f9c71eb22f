/**
 * Makes one tree of all frames of a guest. Each renderer process knows only its own frames: a frame of another
 * site is missing from the tree of its parent's debugger session, and is the root of the tree of its own.
 */
import type { Protocol } from 'devtools-protocol';
import type { WebContents, WebFrameMain } from 'electron';
import { within } from '../../util/within.ts';
import type { FrameSessions } from '../frameSessions.ts';
import { hasLiveFrames } from '../liveFrames.ts';

export interface StitchedFrameNode {
  id: string;
  /** The loader id of the frame's current document. */
  loaderId: string;
  parentId: string;
  url: string;
  securityOrigin: string;
  name: string;
  mimeType: string;
  /** The debugger session of the process that runs the frame's document. "" is the guest's own session. */
  execSid: string;
  /** The debugger session of the process that runs the document around the frame, which has the frame's element. */
  ownerSid: string;
  children: StitchedFrameNode[];
}

interface SessionTree {
  sessionId: string;
  parentSessionId: string;
  tree: Protocol.Page.FrameTree;
}

/**
 * The main frame with all other frames below it. Undefined when the page can't be asked. A frame of another process
 * is left out if it doesn't answer within this many milliseconds.
 */
export async function collectTree(
  guest: WebContents,
  sessions: FrameSessions,
  answerLimitMs: number,
): Promise<StitchedFrameNode | undefined> {
  const own = { sessionId: '', parentSessionId: '' };
  const readings = [own, ...sessions.all.values()].map(
    async ({ sessionId, parentSessionId }): Promise<SessionTree | undefined> => {
      try {
        const reading = sessions.send(sessionId, 'Page.getFrameTree');
        const read = await (sessionId ? within(answerLimitMs, reading) : reading);
        return read && { sessionId, parentSessionId, tree: read.frameTree };
      } catch {
        // The frame went away meanwhile, with all frames in it.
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
 * Replaces the origins that the DevTools protocol reports, which are wrong for sandboxed and blank frames, by
 * those that Electron knows. Electron has other frame ids, so frames are matched by their parents and
 * addresses. Frames that can't be told apart are matched as one group, since there may be a thousand of them.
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

function stitchFrameTree(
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

/** The frames from the main frame down to the one with that id. Empty when there is none. */
export function findFrameChain(node: StitchedFrameNode, frameId: string): StitchedFrameNode[] {
  if (node.id === frameId) return [node];
  for (const child of node.children) {
    const chain = findFrameChain(child, frameId);
    if (chain.length > 0) return [node, ...chain];
  }
  return [];
}
