import type { PromptKind } from '../askpass/prompts.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';

/** Characters in a title. Hosts can choose very long names. */
const MAX_TITLE_CHARS = 100;
const TOUCH_TITLE = 'Touch your security key';

/** What newer versions of ssh put before the prompts that a host has worded: "(user@host) ". */
const HOST_MARK = /^\(([^\s()]+)\) /;

/**
 * A short title for one of ssh's prompts. A host can word its prompts like ssh's own. So the title contains names
 * from the prompt's text only if this ssh marks the host's prompts, and the text has no such mark.
 */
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

/** The text between a prefix and a suffix. Undefined if it is empty or one of them is missing. */
function between(text: string, prefix: string, suffix: string): string | undefined {
  const isBetween =
    text.length > prefix.length + suffix.length && text.startsWith(prefix) && text.endsWith(suffix);
  return isBetween ? text.slice(prefix.length, text.length - suffix.length) : undefined;
}

/** The text between `lead` and the next apostrophe. */
function quotedAfter(text: string, lead: string): string {
  const start = text.indexOf(lead) + lead.length;
  const end = text.indexOf("'", start);
  return text.includes(lead) && end >= 0 ? text.slice(start, end) : '';
}

/** Removes the address or comment that ssh puts in brackets after a name. */
const withoutRemark = (text: string) => text.split(' (', 1)[0] ?? '';
const baseName = (path: string) => path.split(/[/\\]/).at(-1) || path;
/** Turns ssh's "[name]:port", for hosts with an unusual port, into "name:port". */
const hostName = (host: string) => host.replace(/^\[([^\]]+)\](:\d+)$/, '$1$2');

const AUTHENTICITY = "The authenticity of host '";
const OTHER_ADDRESS = ' differs from the key for the IP address ';

/** Title for one of ssh's own yes/no questions. With `isMarked`, the text is certainly ssh's and not the host's. */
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

/** Whose PIN ssh asks for: the label of a smart card's token, or the file of a security key. */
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

/** Prompts of ssh for a secret. The first row that matches gives the title. */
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

/** Words by which a prompt asks for a verification code. Not "code" alone, which can be part of a host's name. */
const CODE_WORDS =
  /verif(?:y|ication)|one[- ]time|passcode|\botp\b|two[- ](?:factor|step)|\b2fa\b|authenticator|\btoken\b/i;

/** Title for a prompt that the host may have worded. It uses none of the prompt's text. */
function wordedTitle(kind: PromptKind, text: string, who: string): string {
  if (kind === 'confirm') return `Question from ${who}`;
  if (CODE_WORDS.test(text)) return `Verification code for ${who}`;
  if (/password/i.test(text)) return `Password for ${who}`;
  return /\bpin\b/i.test(text) ? `PIN for ${who}` : `Sign in to ${who}`;
}
