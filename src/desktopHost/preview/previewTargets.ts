import { dropOldest } from '../../util/dropOldest.ts';
import { isRecord } from '../../util/isRecord.ts';
import { unexpected } from '../../util/unexpected.ts';
import type { HelperReply } from '../helper/helperChild.ts';
import { textOf, uint32Of } from '../helper/helperValues.ts';
import type { PolicyArgs } from '../helper/surfaceWire.ts';

export const MAX_PREVIEW_TARGETS = 32;

/** An app or a display that an agent's call reached, and that viewers can be shown. */
export interface PreviewTarget {
  /** The agent that the call was made for, or empty. */
  actorId: string;
  mode: 'window' | 'display';
  /** Id of the app. Empty for the display. */
  appId: string;
  windowId?: number;
  /** The rules of that call, as the helper takes them. They also say what viewers may see. */
  policyArgs: PolicyArgs;
  atMs: number;
}

export interface HelperRequest extends Partial<PolicyArgs> {
  actor?: { id?: string };
  app?: string;
  window_id?: number;
}

/** What the helper's requests for agents reach: an app's window, or the display. Focusing an app alone shows nothing. */
const MODES = {
  bind_app: 'window',
  focus_app: undefined,
  ax_snapshot: 'window',
  ax_press: 'window',
  ax_set_value: 'window',
  ax_select: 'window',
  ax_scroll: 'window',
  window_screenshot: 'window',
  screenshot: 'display',
  click_ref: 'display',
  click: 'display',
  double_click: 'display',
  right_click: 'display',
  move: 'display',
  drag: 'display',
  scroll: 'display',
  key: 'display',
  type: 'display',
} as const satisfies Record<string, PreviewTarget['mode'] | undefined>;

/** The name of a request that the helper carries out for an agent. */
export type AgentRequestName = keyof typeof MODES;

/** Remembers where the agents last worked: each agent's display, and each of its apps. */
export class PreviewTargets {
  /** The latest target comes last. */
  readonly #targets = new Map<string, PreviewTarget>();
  readonly #listeners = new Set<() => void>();

  /** The latest target comes first. */
  list(): PreviewTarget[] {
    return [...this.#targets.values()].reverse();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Notes what a successful request to the helper has reached. */
  note(op: AgentRequestName, request: HelperRequest, reply: Partial<HelperReply>): void {
    const { allowed_bundle_ids, url_policy } = request;
    const mode: PreviewTarget['mode'] | undefined = MODES[op];
    if (!allowed_bundle_ids || !mode) return;
    const actorId = textOf(request.actor?.id);
    const appId = mode === 'window' ? textOf(reply.bundle_id) || textOf(request.app) : '';
    if (mode === 'window' && !appId) return;
    const key = [actorId, mode, appId].join('\n');
    const windowId =
      mode === 'window' &&
      (uint32Of(isRecord(reply.window) && reply.window.window_id) ||
        (request.app === appId && uint32Of(request.window_id)) ||
        this.#targets.get(key)?.windowId);
    this.#targets.delete(key);
    this.#targets.set(key, {
      actorId,
      mode,
      appId,
      ...(windowId && { windowId }),
      policyArgs: structuredClone({ allowed_bundle_ids, ...(url_policy && { url_policy }) }),
      atMs: Date.now(),
    });
    dropOldest(this.#targets, MAX_PREVIEW_TARGETS);
    this.#tell();
  }

  /** To be called when the agent has left or was stopped. */
  forget(actorId: string): void {
    const { size } = this.#targets;
    for (const [key, target] of this.#targets) {
      if (target.actorId === actorId) this.#targets.delete(key);
    }
    if (this.#targets.size < size) this.#tell();
  }

  #tell(): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        // The agent's call must not fail for that.
        unexpected(error);
      }
    }
  }
}
