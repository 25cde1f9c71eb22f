import { dropOldest } from '../../util/dropOldest.ts';
import { isRecord } from '../../util/isRecord.ts';
import type { HelperReply } from '../helper/helperChild.ts';
import { textOf, wholeOf } from '../helper/helperValues.ts';
import type { PolicyArgs } from '../helper/surfaceWire.ts';

export const MAX_PREVIEW_TARGETS = 32;

/** What a call of an agent's reached, so that the user can be shown it. */
export interface PreviewTarget {
  /** Empty when the call named no agent. */
  actorId: string;
  mode: 'window' | 'display';
  /** Empty for the display. */
  appId: string;
  windowId?: number;
  /** Of the call that reached it, in the helper's words: the picture is held to the same. */
  policyArgs: PolicyArgs;
  atMs: number;
}

export interface HelperRequest extends Partial<PolicyArgs> {
  actor?: { id?: string };
  app?: string;
  window_id?: number;
}

const MODES: Record<string, PreviewTarget['mode']> = {
  bind_app: 'window',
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
};

/** Remembers where the agents last worked: each agent's display, and each of its apps. */
export class PreviewTargets {
  /** The latest comes last. */
  readonly #targets = new Map<string, PreviewTarget>();
  readonly #listeners = new Set<() => void>();

  /** The latest comes first. */
  list(): PreviewTarget[] {
    return [...this.#targets.values()].reverse();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Takes in what the helper has done. */
  note(op: string, request: HelperRequest, reply: Partial<HelperReply>): void {
    const { allowed_bundle_ids, url_policy } = request;
    const mode = MODES[op];
    if (!allowed_bundle_ids || !mode) return;
    const actorId = textOf(request.actor?.id);
    const appId = mode === 'window' ? textOf(reply.bundle_id) || textOf(request.app) : '';
    if (mode === 'window' && !appId) return;
    const key = [actorId, mode, appId].join('\n');
    const windowId =
      mode === 'window' &&
      (wholeOf(isRecord(reply.window) && reply.window.window_id) ||
        (request.app === appId && wholeOf(request.window_id)) ||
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

  /** The agent has left, or was stopped. */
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
      } catch {
        // The agent's call has nothing to do with it.
      }
    }
  }
}
