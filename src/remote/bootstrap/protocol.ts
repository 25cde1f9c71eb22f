/**
 * The events that the bootstrap script on an SSH host reports to the application. Each is a line that begins with a
 * random marker, which tells it from the output of the user's start-up files.
 */
import { createHash, randomBytes } from 'node:crypto';
import type { LinuxArch } from '../../languageServer/artifacts.ts';
import type { OtherHost, RemoteErrorCode } from '../errors/remoteError.ts';

/** The error codes that the script can report, as the first argument of `vmr_fail`. Any other one becomes `UNKNOWN`. */
export const BOOTSTRAP_ERROR_CODES = [
  'UNSUPPORTED_HOST',
  'SHARED_HOME_UNSUPPORTED',
  'INSTALL_FAILED',
  'LS_START_FAILED',
  'LS_STOPPED',
] as const satisfies RemoteErrorCode[];

/** Features of the host's server. `ui-bootstrap`: its page signs in with one-time tokens. */
export const SERVER_FEATURES = ['ui-bootstrap'] as const;
export type ServerFeature = (typeof SERVER_FEATURES)[number];

/** The language server's discovery file, by which later connects find the server. */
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
  /** The host can't download the server. The application uploads it, or closes ssh's input to refuse. */
  | { type: 'needUpload'; arch: LinuxArch; reason: string }
  | { type: 'features'; features: ServerFeature[] }
  | { type: 'ready'; discovery: DiscoveryRecord }
  | { type: 'openUrl'; url: string }
  | { type: 'serverGone' }
  | { type: 'otherHost'; otherHost: OtherHost }
  | { type: 'error'; code: (typeof BOOTSTRAP_ERROR_CODES)[number] | 'UNKNOWN'; message: string };

export const MARKER_PATTERN = /^[0-9a-f]{16,128}$/;
/** A host's name as the script reports it, which replaces all other characters by `_`. */
export const HOST_PATTERN = /^[\w./@+:,~-]{1,255}$/;
export const MAX_PID = 2 ** 31 - 1;
const CREDENTIAL_IMPORT_TOKEN = /^[\w-]{16,512}$/;

/** A random marker for one connection attempt. */
export const newMarker = () => randomBytes(12).toString('hex');

/** The name of the discovery file. The language server uses the same rule. */
export const discoveryFileNameFor = (workspaceId: string) =>
  `ls_${createHash('sha256').update(workspaceId).digest('hex').slice(0, 16)}.json`;

const integerIn = (min: number, max: number) => (value: unknown) =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
const isFilledText = (value: unknown) => typeof value === 'string' && value !== '';
/** Allows only printable characters, since the token becomes an HTTP header. */
const isToken = (value: unknown) => typeof value === 'string' && /^[!-~]{1,1024}$/.test(value);

const REQUIRED_FIELDS = {
  pid: integerIn(1, MAX_PID),
  httpsPort: integerIn(1, 65535),
  httpPort: integerIn(0, 65535),
  lspPort: integerIn(0, 65535),
  lsVersion: isFilledText,
  csrfToken: isToken,
};

/** Parses one line of ssh's output. Null if the line isn't an event of the script. */
export function parseBootstrapLine(line: string, marker: string): BootstrapEvent | null {
  // Start-up files may print text without a line break, so the marker may stand within a line.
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

/** Uses no regular expression, which would take quadratic time on a line full of carriage returns. */
function withoutLineEnd(text: string): string {
  let end = text.length;
  while (end > 0 && (text[end - 1] === '\r' || text[end - 1] === '\n')) end--;
  return text.slice(0, end);
}

function parseNeedUpload(payload: string): BootstrapEvent | null {
  const match = /^(x64|arm64) (.*)$/s.exec(payload);
  return match && { type: 'needUpload', arch: match[1] as LinuxArch, reason: match[2] ?? '' };
}

/** Parses the discovery file's text. It contains tokens, so error messages don't quote it. */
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
