/** Removes secrets and hidden characters from a page's texts, before the Hub page or an agent reads them. */
import { ACCESS_TOKEN_PREFIX, API_KEY_PREFIX } from '../../util/services.ts';
import { removeBoundaryTags } from './boundaryTags.ts';

// Pages choose these texts, and they may be as long as a response's headers: each pattern must read a
// text in a time that grows no faster than the text.

/** Format characters, and U+2065, which is unassigned but as invisible as the characters around it. */
const FORMAT_CHARS_RE = /[\p{Cf}\u2065]/gu;

const REDACTED = '[REDACTED]';

/** A JSON member whose value is a string, which may be cut off. */
const JSON_STRING_FIELD_RE = /"([^"\\]{1,128})"(\s*:\s*)"[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)/gs;

/** Name of a field in a form body, query or fragment. Its value ends at the next "&" or blank. */
const FORM_FIELD_START_RE = /(?<=^|[?&#\s])([\w.-]{1,128})=(?!\[REDACTED\]|%5BREDACTED%5D)/g;

const SECRET_BODY_KEY_PATTERN_RE =
  /token|secret|password|passwd|apikey|privatekey|assertion|verifier|(auth|authorization|oauth|device|user|verification)code$/;

/**
 * A JSON Web Token: it begins where the first "eyJ" of a word does. Looking ahead for that keeps the
 * engine from trying all the others.
 */
const WEB_TOKEN_RE = /(?<![\w-])(?=([\w-]*?\beyJ))\1[\w-]{10,}\.[\w-]{10,}\.[\w-]{10,}/gi;
const SECRET_VALUE_TOKEN_RE = new RegExp(
  [
    '\\b(?:Bearer|Basic)\\s+(?:\\[REDACTED\\]|[\\w.~+/-]+=*)',
    `\\b${ACCESS_TOKEN_PREFIX}[\\w-]{12,}`,
    `\\b${API_KEY_PREFIX}[\\w-]{20,}`,
  ].join('|'),
  'gi',
);

/** The cleaned text on one line, unless `multiline` keeps its line breaks and tabs. */
export function sanitizeUntrustedNetworkText(
  raw: string,
  maxChars: number,
  multiline = false,
): string {
  let text = raw;
  let before: string;
  // Repeated, since the text around a removed tag may form another one.
  do {
    before = text;
    text = removeBoundaryTags(stripControlChars(text.replace(FORMAT_CHARS_RE, ''), multiline));
  } while (text !== before);
  const cleaned = redactSecrets(text);
  if (cleaned.length <= maxChars) return cleaned;
  // A slice would keep the whole text in memory, and some addresses have megabytes.
  return Buffer.from(cleaned.slice(0, maxChars), 'utf16le').toString('utf16le');
}

function stripControlChars(text: string, multiline: boolean): string {
  if (multiline) return text.replace(/[\0-\x08\v\f\x0e-\x1f\x7f]/g, '');
  return text
    .replace(/[\0-\x1f\x7f]/g, ' ')
    .replace(/ {2,}/g, ' ')
    .trim();
}

function redactSecrets(text: string): string {
  const withoutMembers = text.replace(JSON_STRING_FIELD_RE, (member, name, colon) =>
    isSecretBodyFieldName(name) ? `"${name}"${colon}"${REDACTED}"` : member,
  );
  return redactFormFields(withoutMembers)
    .replace(WEB_TOKEN_RE, (_token, start) => start.slice(0, -'eyJ'.length) + REDACTED)
    .replace(SECRET_VALUE_TOKEN_RE, REDACTED);
}

/** Also searches values that are no secrets themselves, since they may be addresses with fields of their own. */
function redactFormFields(text: string): string {
  if (!text.includes('=')) return text;
  let cleaned = '';
  let done = 0;
  for (const { 0: start, 1: name = '', index } of text.matchAll(FORM_FIELD_START_RE)) {
    if (index < done || !isSecretBodyFieldName(name)) continue;
    const value = index + start.length;
    cleaned += text.slice(done, value) + REDACTED;
    const length = text.slice(value).search(/[&\s]/);
    done = length < 0 ? text.length : value + length;
  }
  return cleaned + text.slice(done);
}

function isSecretBodyFieldName(rawName: string): boolean {
  const name = rawName.trim().toLowerCase();
  if (name === 'code' || name === 'state') return true;
  return SECRET_BODY_KEY_PATTERN_RE.test(name.replace(/[_-]/g, ''));
}
