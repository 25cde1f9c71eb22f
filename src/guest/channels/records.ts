import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { getAppDataDir } from '../../util/paths.ts';

/** A value that the Hub page sent, as a record whose members may be of any type. */
const membersOf = (value: unknown) => (value ?? {}) as Record<string, unknown>;
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
const oneOf = <T>(value: unknown, words: readonly T[]) => words.find((word) => word === value);

export interface DialogPolicy {
  enabled: boolean;
  action: 'accept' | 'dismiss' | 'manual' | undefined;
  promptText: string | undefined;
  tabKey: string | undefined;
  fallbackAction: 'accept' | 'dismiss' | undefined;
  fallbackPromptText: string | undefined;
}

export function dialogPolicyOf(value: unknown): DialogPolicy {
  const policy = membersOf(value);
  return {
    enabled: Boolean(policy.enabled),
    action: oneOf(policy.action, ['accept', 'dismiss', 'manual'] as const),
    promptText: textOf(policy.promptText),
    tabKey: textOf(policy.tabKey),
    fallbackAction: oneOf(policy.fallbackAction, ['accept', 'dismiss'] as const),
    fallbackPromptText: textOf(policy.fallbackPromptText),
  };
}

export interface DialogDecision {
  dialogId: string | undefined;
  accept: boolean;
  promptText: string | undefined;
}

export function dialogDecisionOf(value: unknown): DialogDecision {
  const { dialogId, accept, promptText } = membersOf(value);
  return { dialogId: textOf(dialogId), accept: Boolean(accept), promptText: textOf(promptText) };
}

export interface FileChooserPolicy {
  enabled: boolean;
  tabKey: string | undefined;
}

export function fileChooserPolicyOf(value: unknown): FileChooserPolicy {
  const { enabled, tabKey } = membersOf(value);
  return { enabled: Boolean(enabled), tabKey: textOf(tabKey) };
}

export type DeviceChoice =
  { action: 'claim' | 'unclaimed' | 'cancel' } | { action: 'select'; deviceId: string };

export function deviceChoiceOf(value: unknown): DeviceChoice | undefined {
  const { action, deviceId } = membersOf(value);
  if (action === 'select')
    return textOf(deviceId) ? { action, deviceId: `${deviceId}` } : undefined;
  const plain = oneOf(action, ['claim', 'unclaimed', 'cancel'] as const);
  return plain && { action: plain };
}

/**
 * The folder with the files that an agent's conversation may upload. It is derived from the conversation's id,
 * never taken from a page. An unsafe id gives "", which contains no file.
 */
export function pinUploadsRoot(conversationId: unknown): string {
  const id = textOf(conversationId) ?? '';
  if (!/^[\w.-]+$/.test(id) || /^\.+$/.test(id)) return '';
  return join(realAppDataDir(), 'brain', id, 'browser_sandbox', 'uploads');
}

function realAppDataDir(): string {
  const folder = getAppDataDir();
  try {
    return realpathSync(folder);
  } catch {
    return folder;
  }
}

/** Adds to the Hub page's request the folder that its files must lie in. */
export const withUploadsRoot = (request: unknown, member: 'allowedUploadsDir' | 'uploadsRoot') => ({
  ...membersOf(request),
  [member]: pinUploadsRoot(membersOf(request).expectedConversationId),
});
