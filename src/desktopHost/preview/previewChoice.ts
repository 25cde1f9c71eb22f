/** Chooses what is streamed, and at which size and frame rate. */
import type { AgentMode } from '../../computerActuator/agents.ts';
import type { PolicyArgs } from '../helper/surfaceWire.ts';
import type { PreviewBudget, PreviewSource } from './previewStream.ts';
import type { PreviewTarget } from './previewTargets.ts';

/** Limits by the number of streams. Together they cost about as much as four at full quality. */
const BUDGET_TIERS: readonly (PreviewBudget & { upTo: number })[] = [
  { upTo: 4, longEdgePx: 1280, fps: 30 },
  { upTo: 8, longEdgePx: 960, fps: 24 },
  { upTo: Infinity, longEdgePx: 640, fps: 15 },
];

export interface PreviewAgent {
  actorId: string;
  stopped: boolean;
  mode: AgentMode;
  root: string;
  /** The user has taken the agent over. */
  userControl: boolean;
}

/** The viewers that there are now. */
export interface PreviewDemand {
  /** Number of Hub pages that watch. They see every stream. */
  localViewers: number;
  /** Conversations that remote devices watch: each device sees the windows of one conversation's agents. */
  remoteRoots: ReadonlySet<string>;
}

export interface WantedStream extends PreviewSource {
  target: PreviewTarget;
}

/** The latest targets must come first: if two agents work in one app, the latest gets the stream. */
export function wantedStreams(
  targets: readonly PreviewTarget[],
  agents: ReadonlyMap<string, PreviewAgent>,
  { localViewers, remoteRoots }: PreviewDemand,
  maxStreams: number,
): WantedStream[] {
  const wanted = new Map<string, WantedStream>();
  for (const target of targets) {
    const { actorId, mode, appId, policyArgs } = target;
    const agent = agents.get(actorId);
    if (!agent || (agent.stopped && !agent.userControl)) continue;
    if (mode === 'display' && agent.mode !== 'foreground') continue;
    const isForRemote = mode === 'window' && remoteRoots.has(agent.root);
    if (localViewers === 0 && !isForRemote) continue;
    const key = mode === 'display' ? mode : `window:${appId}`;
    if (wanted.has(key)) continue;
    const policyKey = previewPolicyKey(policyArgs);
    wanted.set(key, { key, mode, appId, actorId, root: agent.root, policyKey, target });
    if (wanted.size === maxStreams) break;
  }
  return [...wanted.values()];
}

export function previewBudget(streams: number): PreviewBudget {
  const { longEdgePx, fps } = BUDGET_TIERS.find(({ upTo }) => streams <= upTo)!;
  return { longEdgePx, fps };
}

/** Keys that were worked out before, as they are needed at every change of any agent. */
const policyKeys = new WeakMap<PolicyArgs, string>();

/** Equal for equal rules. Their version is left out, as it rises with every call. */
function previewPolicyKey(policy: PolicyArgs): string {
  const known = policyKeys.get(policy);
  if (known !== undefined) return known;
  const { allowed_bundle_ids: allowed, url_policy: url } = policy;
  const key = JSON.stringify([
    ordered(allowed),
    url && [url.enforce, ordered(url.policy_blocked_domains)],
  ]);
  policyKeys.set(policy, key);
  return key;
}

const ordered = (names: readonly string[]) => [...new Set(names)].sort();
