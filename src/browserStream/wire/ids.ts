/** Checks of the ids that viewers send: of conversations, tabs and sessions, and the token for control. */
import { isToken } from './wireText.ts';

const MAX_ID_BYTES = 256;
/** Shorter tokens could be guessed. */
const MIN_CONTROL_TOKEN_BYTES = 32;
const TAB_KEY_PREFIX = 'builtin-browser:';
/** Names in tab keys that stand for other places of the Hub page than a conversation. */
const RESERVED_ROOT_IDS = ['global', 'home', 'newconversation', 'customview'];

export const isValidRootConversationId = (id: unknown): id is string =>
  isToken(id, MAX_ID_BYTES) && !id.includes(':') && !RESERVED_ROOT_IDS.includes(id.toLowerCase());

export const isValidViewerSessionId = (id: unknown): id is string => isToken(id, MAX_ID_BYTES);

export const isValidControlToken = (token: unknown): token is string =>
  isToken(token, MAX_ID_BYTES, MIN_CONTROL_TOKEN_BYTES);

/** Splits a tab's key, which is `builtin-browser:<conversation>:<tab>`; undefined for others. */
export function parseConversationTabKey(
  tabKey: unknown,
): { rootConversationId: string; tabId: string } | undefined {
  if (!isToken(tabKey, MAX_ID_BYTES) || !tabKey.startsWith(TAB_KEY_PREFIX)) return undefined;
  const [rootConversationId = '', ...rest] = tabKey.slice(TAB_KEY_PREFIX.length).split(':');
  const tabId = rest.join(':');
  if (!isValidRootConversationId(rootConversationId) || !tabId) return undefined;
  return { rootConversationId, tabId };
}

export const belongsToConversation = (tabKey: unknown, rootConversationId: string): boolean =>
  parseConversationTabKey(tabKey)?.rootConversationId === rootConversationId;
