/**
 * What the script on an SSH host tells the application. Each event is one line that begins with a
 * marker known only to the two, since whatever the user's start-up files print comes the same way.
 */
import { createHash, randomBytes } from 'node:crypto';
import type { LinuxArch } from '../../languageServer/artifacts.ts';
import type { OtherHost, RemoteErrorCode } from '../errors/remoteError.ts';

/** The failures that the script itself can report. */
export const BOOTSTRAP_ERROR_CODES = [
  'UNSUPPORTED_HOST',
  'SHARED_HOME_UNSUPPORTED',
  'INSTALL_FAILED',
  'LS_START_FAILED',
  'LS_STOPPED',
] as const satisfies RemoteErrorCode[];

/** `ui-bootstrap`: the server's page signs in with one-time tokens. */
export const SERVER_FEATURES = ['ui-bootstrap'] as const;
export type ServerFeature = (typeof SERVER_FEATURES)[number];

/** What the language server writes down about itself, so that later connects find it. */
export interface DiscoveryRecord {
  pid: number;
  httpsPort: number;
  /** 0 means none, here and for `lspPort`. */
  httpPort: number;
  lspPort: number;
  lsVersion: string;
  csrfToken: string;
  credentialImportToken?: string;
}

export type BootstrapEvent =
  | { type: 'status'; text: string }
  /** The host can't download the server: the application sends it, or ends the input to refuse. */
  | { type: 'needUpload'; arch: LinuxArch; reason: string }
  | { type: 'features'; features: ServerFeature[] }
  | { type: 'ready'; discovery: DiscoveryRecord }
  | { type: 'openUrl'; url: string }
  | { type: 'serverGone' }
  | { type: 'otherHost'; otherHost: OtherHost }
  | { type: 'error'; code: (typeof BOOTSTRAP_ERROR_CODES)[number] | 'UNKNOWN'; message: string };

export const MARKER_PATTERN = /^[0-9a-f]{16,128}$/;
/** A host's name as the script reports it: it writes `_` for every other character. */
export const HOST_PATTERN = /^[\w./@+:,~-]{1,255}$/;
export const MAX_PID = 2 ** 31 - 1;
const CREDENTIAL_IMPORT_TOKEN = /^[\w-]{16,512}$/;

/** Made afresh for each connection attempt. */
export const newMarker = () => randomBytes(12).toString('hex');

/** The language server names the file by the same rule. */
export const discoveryFileNameFor = (workspaceId: string) =>
  `ls_${createHash('sha256').update(workspaceId).digest('hex').slice(0, 16)}.json`;

const integerIn = (min: number, max: number) => (value: unknown) =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
const isFilledText = (value: unknown) => typeof value === 'string' && value !== '';
/** It becomes a header, and could write lines of its own into the log. */
const isToken = (value: unknown) => typeof value === 'string' && /^[!-~]{1,1024}$/.test(value);

const REQUIRED_FIELDS = {
  pid: integerIn(1, MAX_PID),
  httpsPort: integerIn(1, 65535),
  httpPort: integerIn(0, 65535),
  lspPort: integerIn(0, 65535),
  lsVersion: isFilledText,
  csrfToken: isToken,
};

/** The event of one line, or null for everything that isn't the script's. */
export function parseBootstrapLine(line: string, marker: string): BootstrapEvent | null {
  // Start-up files may leave their last line open: the marker needn't be the first thing.
  const start = marker ? line.indexOf(`${marker} `) : -1;
  if (start < 0) return null;
  const text = withoutLineEnd(line.slice(start + marker.length + 1));
  const space = text.indexOf(' ');
  const name = space < 0 ? text : text.slice(0, space);
  const payload = space < 0 ? '' : text.slice(space + 1);
  switch (name) {
    case 'STATUS':
      return { type: 'status', text: payload };
    case 'NEED_UPLOAD':
      return parseNeedUpload(payload);
    case 'FEATURES': {
      const words = new Set(payload.split(' '));
      return { type: 'features', features: SERVER_FEATURES.filter((each) => words.has(each)) };
    }
    case 'READY':
      return parseReady(payload);
    case 'OPEN_URL':
      return /^\S+$/.test(payload) ? { type: 'openUrl', url: payload } : null;
    case 'SERVER_GONE':
      return { type: 'serverGone' };
    case 'OTHER_HOST':
      return parseOtherHost(payload);
    case 'ERROR':
      return parseError(payload);
    default:
      return null;
  }
}

/** By hand: a pattern anchored at the end takes quadratic time on a line full of returns. */
function withoutLineEnd(text: string): string {
  let end = text.length;
  while (end > 0 && (text[end - 1] === '\r' || text[end - 1] === '\n')) end--;
  return text.slice(0, end);
}

function parseNeedUpload(payload: string): BootstrapEvent | null {
  const match = /^(x64|arm64) (.*)$/s.exec(payload);
  return match && { type: 'needUpload', arch: match[1] as LinuxArch, reason: match[2] ?? '' };
}

/** The payload holds tokens, so no message quotes it. */
function parseReady(payload: string): BootstrapEvent {
  const invalid = (problem: string): BootstrapEvent => ({
    type: 'error',
    code: 'UNKNOWN',
    message: `READY: ${problem}`,
  });
  let record: unknown;
  try {
    record = JSON.parse(payload);
  } catch {
    return invalid('discovery data is not valid JSON');
  }
  if (typeof record !== 'object' || record === null || Array.isArray(record)) {
    return invalid('discovery data is not a JSON object');
  }
  const fields = record as Record<string, unknown>;
  const checks = Object.entries(REQUIRED_FIELDS);
  const failed = checks.filter(([name, isValid]) => !isValid(fields[name])).map(([name]) => name);
  if (failed.length > 0) return invalid(`invalid ${failed.join(', ')}`);
  const discovery = Object.fromEntries(checks.map(([name]) => [name, fields[name]]));
  const { credentialImportToken } = fields;
  if (
    typeof credentialImportToken === 'string' &&
    CREDENTIAL_IMPORT_TOKEN.test(credentialImportToken)
  ) {
    discovery.credentialImportToken = credentialImportToken;
  }
  return { type: 'ready', discovery: discovery as unknown as DiscoveryRecord };
}

function parseOtherHost(payload: string): BootstrapEvent | null {
  const [state, pidText = '', host = '', here = '', ...rest] = payload.split(' ');
  const pid = /^[1-9]\d{0,9}$/.test(pidText) ? Number(pidText) : Number.NaN;
  if (state !== 'live' && state !== 'unknown') return null;
  if (!(pid <= MAX_PID) || !HOST_PATTERN.test(host) || !HOST_PATTERN.test(here)) return null;
  return rest.length > 0 ? null : { type: 'otherHost', otherHost: { state, pid, host, here } };
}

function parseError(payload: string): BootstrapEvent {
  const match = /^code=(\S+)(?: (.*))?$/s.exec(payload);
  if (!match) return { type: 'error', code: 'UNKNOWN', message: payload };
  const [, word = '', message = ''] = match;
  const code = BOOTSTRAP_ERROR_CODES.find((each) => each === word);
  if (code) return { type: 'error', code, message };
  return { type: 'error', code: 'UNKNOWN', message: message ? `${word}: ${message}` : word };
}
