/*
 * Turns a helper's typing event into an activity that carries the place, the app and the agent,
 * but no text. An event without usable bounds, or whose agent is unknown or stopped, yields
 * nothing, so viewers aren't shown it.
 */
import type { AgentActivity, AgentRow } from '../computerActuator/agents.ts';
import type { HelperEvent } from './helper/helperChild.ts';
import { someText } from './helper/helperValues.ts';
import { boundsOf } from './helper/surfaceWire.ts';

/** The activity by which viewers see where an agent types, never what. */
export function typingActivity(
  { actor_id, bounds: place, bundle_id }: HelperEvent,
  agents: readonly AgentRow[],
): AgentActivity | undefined {
  const agent = agents.find(({ actor, stopped }) => actor.id === actor_id && !stopped);
  const bounds = boundsOf(place);
  if (!agent || !bounds) return undefined;
  const { actor, rootConversationId } = agent;
  const appId = someText(bundle_id);
  return {
    kind: 'ax_set_value',
    mode: 'background',
    ok: true,
    bounds,
    ...(appId && { appId }),
    actor,
    rootConversationId,
  };
}
