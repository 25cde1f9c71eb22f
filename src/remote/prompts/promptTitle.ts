/**
 * A short title for each of ssh's prompts. A host words some of them and could pose as ssh, so names in a
 * prompt's text count only where ssh marks the host's: by "(user@host) " before them.
 */
import type { PromptKind } from '../askpass/prompts.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';

/** A host may give itself a very long name. */
const MAX_TITLE_CHARS = 100;
const TOUCH_TITLE = 'Touch your security key';

const HOST_MARK = /^\(([^\s()]+)\) /;

export function promptTitle(
  kind: PromptKind,
  message: string,
  label: string,
  hostPromptsMarked: boolean,
): string {
  if (kind === 'notice') return TOUCH_TITLE;
  const text = message.trim();
  return sanitizeRemoteText(titleOf(kind, text, label, hostPromptsMarked), MAX_TITLE_CHARS);
}

function titleOf(kind: PromptKind, text: string, label: string, isMarked: boolean): string {
  const [mark = '', account = ''] = (isMarked && HOST_MARK.exec(text)) || [];
  if (account.includes('@')) return wordedTitle(kind, text.slice(mark.length), account);
  if (kind === 'confirm') {
    return sshQuestionTitle(text, isMarked) ?? wordedTitle(kind, text, label);
  }
  const asked = sshSecretAsked(text);
  if (!asked) return wordedTitle(kind, text, label);
  return `${asked.what} for ${isMarked ? asked.whose : label}`;
}

/** The part of a text between its given ends, never an empty one. */
function between(text: string, prefix: string, suffix: string): string | undefined {
  const isBetween =
    text.length > prefix.length + suffix.length && text.startsWith(prefix) && text.endsWith(suffix);
  return isBetween ? text.slice(prefix.length, text.length - suffix.length) : undefined;
}

/** The text from the end of `lead` to the next apostrophe. */
function quotedAfter(text: string, lead: string): string {
  const start = text.indexOf(lead) + lead.length;
  const end = text.indexOf("'", start);
  return text.includes(lead) && end >= 0 ? text.slice(start, end) : '';
}

/** ssh puts an address or a comment after a name in brackets. */
const withoutRemark = (text: string) => text.split(' (', 1)[0] ?? '';
const baseName = (path: string) => path.split(/[/\\]/).at(-1) || path;
/** ssh writes "[name]:port" for a host on another port than the usual one. */
const hostName = (host: string) => host.replace(/^\[([^\]]+)\](:\d+)$/, '$1$2');

const AUTHENTICITY = "The authenticity of host '";
const OTHER_ADDRESS = ' differs from the key for the IP address ';

/** The questions that are ssh's own. A host can word them too, unless they are marked. */
function sshQuestionTitle(text: string, isMarked: boolean): string | undefined {
  if (text.startsWith(AUTHENTICITY)) {
    const host = hostName(withoutRemark(quotedAfter(text, AUTHENTICITY)));
    return isMarked && host ? `Trust ${host}?` : undefined;
  }
  if (text.startsWith('Warning: the ') && text.includes(OTHER_ADDRESS)) {
    const host = hostName(quotedAfter(text, " host key for '"));
    return isMarked && host ? `Connect to ${host} anyway?` : undefined;
  }
  if (text.startsWith('Accept updated hostkeys?')) return 'Accept updated host keys?';
  const key = between(text, 'Add key ', ' to agent?');
  return key && `Add ${baseName(withoutRemark(key))} to ssh-agent?`;
}

const account = (text: string) => (/^\S+$/.test(text) && text.includes('@') ? text : undefined);

/** The label of a token in a smart card, or the type and file of a security key. */
function pinOwner(text: string): string | undefined {
  if (/^'.+'$/s.test(text)) return text.slice(1, -1);
  const [, ...key] = text.split(' key ');
  return key.length > 0 ? baseName(key.join(' key ')) : undefined;
}

type SecretRow = [
  prefix: string,
  suffix: string,
  what: string,
  whose: (between: string) => string | undefined,
];

const SSH_SECRETS: SecretRow[] = [
  ['', "'s password:", 'Password', account],
  ['Enter ', "'s old password:", 'Current password', account],
  ['Enter ', "'s new password:", 'New password', account],
  ['Retype ', "'s new password:", 'Confirm new password', account],
  ["Enter passphrase for key '", "':", 'Passphrase', baseName],
  ['Enter PIN for ', ':', 'PIN', pinOwner],
];

function sshSecretAsked(text: string): { what: string; whose: string } | undefined {
  for (const [prefix, suffix, what, whoseIs] of SSH_SECRETS) {
    const part = between(text, prefix, suffix);
    const whose = part && whoseIs(part);
    if (whose) return { what, whose };
  }
  return undefined;
}

/** No bare "code", which a host's name can hold. */
const CODE_WORDS =
  /verif(?:y|ication)|one[- ]time|passcode|\botp\b|two[- ](?:factor|step)|\b2fa\b|authenticator|\btoken\b/i;

function wordedTitle(kind: PromptKind, text: string, who: string): string {
  if (kind === 'confirm') return `Question from ${who}`;
  if (CODE_WORDS.test(text)) return `Verification code for ${who}`;
  if (/password/i.test(text)) return `Password for ${who}`;
  return /\bpin\b/i.test(text) ? `PIN for ${who}` : `Sign in to ${who}`;
}
