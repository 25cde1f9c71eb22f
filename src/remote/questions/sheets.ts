/** The texts of all message boxes about SSH hosts. What a host could bring up defaults to a no. */
import type { MessageBoxOptions } from 'electron';
import type { ServerProcess } from '../displace.ts';
import type { OtherHost, RemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { codeAndLogs, detailOf, explanationOf } from '../errors/userTexts.ts';

/** An older server, which the user may want to keep for what runs on it. */
export interface ReplaceOffer {
  server: ServerProcess;
  /** Open ones; missing when the server can't tell. */
  terminals?: number;
}

/** An `alert` or a `confirm` of a host's page. */
export interface PageBox {
  isQuestion: boolean;
  text: string;
}

/** The whole text, as `classifyOpenUrl` lets it through. */
const WORKFORCE_PROVIDER_RE = /^locations\/global\/workforcePools\/([^/]+)\/providers\/([^/]+)$/;

/** A message box can't scroll: a host could push its buttons off the screen. */
const MAX_BOX_LINES = 30;
const MAX_PAGE_TEXT_CHARS = 2000;

const REFUSED_BY_DEFAULT = { defaultId: 1, cancelId: 1 };

export const firstLines = (text: string) => text.split('\n').slice(0, MAX_BOX_LINES).join('\n');

const shortVersion = (version: string) => sanitizeRemoteText(version, 64);

/** `lastServerPid` names the server that a window has shown, if the question is on one of the host's. */
export function takeOverSheet(
  { label, lastServerPid }: { label: string; lastServerPid?: number },
  { state, pid, host, here }: OtherHost,
  isOnHostWindow: boolean,
): MessageBoxOptions {
  const sheet = {
    type: 'warning' as const,
    title: 'Shared home directory',
    buttons: ['Take Over', 'Cancel'],
    ...REFUSED_BY_DEFAULT,
  };
  const toMoveIt = `to stop the server on ${host}, and its agents, and run it on ${here} instead.`;
  if (state !== 'live') {
    return {
      ...sheet,
      message: `${host}, another machine that shares your home directory, started your Quorvane server.`,
      detail: `${label} reached ${here}. Take over only if that server no longer runs, for example if ${host} was shut down or replaced: if it still runs, both servers would write the same files. To check, connect to ${host}.`,
    };
  }
  if (isOnHostWindow && pid === lastServerPid) {
    return {
      ...sheet,
      message: `This window's Quorvane server runs on ${host}, another machine that shares your home directory.`,
      detail: `${label} reached ${here} this time. Cancel and reconnect to try again for ${host}, or take over ${toMoveIt}`,
    };
  }
  return {
    ...sheet,
    message: `Your Quorvane server runs on ${host}, another machine that shares your home directory.`,
    detail: `${label} reached ${here}. Take over ${toMoveIt} To keep it running, connect to ${host}.`,
  };
}

export function restartSheet(
  label: string,
  { server, terminals }: ReplaceOffer,
  expectedVersion: string,
): MessageBoxOptions {
  const running = shortVersion(server.version);
  // Any conversation may run an agent or a task; the server doesn't say which does.
  const what = terminals === 0 ? 'agent or task' : 'agent, task or terminal';
  return {
    type: 'question',
    title: 'Restart SSH server',
    message: `${label} is running server ${running}; this app is ${shortVersion(expectedVersion)}. Restart the server now?`,
    detail: `Any ${what} still running on it stops. The server starts again with this app's version.`,
    buttons: ['Restart', 'Later'],
    ...REFUSED_BY_DEFAULT,
  };
}

export const deafServerSheet = (label: string): MessageBoxOptions => ({
  type: 'warning',
  title: 'Restart SSH server',
  message: `The Quorvane server on ${label} doesn't answer. Restart it now?`,
  detail: 'Any agent, task or terminal still running on it stops.',
  buttons: ['Restart', 'Cancel'],
  ...REFUSED_BY_DEFAULT,
});

export const replaceFailedSheet = (
  label: string,
  { server, error }: { server: ServerProcess; error: RemoteError },
): MessageBoxOptions => ({
  type: 'warning',
  title: 'Could not restart the SSH server',
  message: `${label} still runs Quorvane server ${shortVersion(server.version)}.`,
  detail: `${detailOf(error, label)}\n${codeAndLogs(error)}`,
});

export const stopSheet = (label: string): MessageBoxOptions => ({
  type: 'warning',
  title: 'Stop SSH server',
  message: `Stop the Quorvane server on ${label}?`,
  detail:
    'Agents running on this host will stop and its window will close. The server starts again the next time you connect.',
  buttons: ['Stop Server', 'Cancel'],
  ...REFUSED_BY_DEFAULT,
});

export const notConnectedSheet = (label: string): MessageBoxOptions => ({
  type: 'info',
  title: 'Stop SSH server',
  message: `Not connected to ${label}`,
  detail: 'Reconnect first, then stop its server.',
});

export const errorSheet = (
  title: 'Sign-in failed' | 'Could not stop the SSH server',
  label: string,
  error: RemoteError,
): MessageBoxOptions => ({
  type: 'error',
  title,
  message: detailOf(error, label),
  detail: codeAndLogs(error),
});

export const connectFailedSheet = (label: string, error: RemoteError): MessageBoxOptions => ({
  type: 'error',
  title: 'SSH connection failed',
  message: explanationOf(error, label),
  detail: [detailOf(error, label), codeAndLogs(error)].filter(Boolean).join('\n'),
});

export const microphoneSheet = (label: string): MessageBoxOptions => ({
  type: 'question',
  title: 'Microphone access',
  message: `Allow ${label} to use your microphone?`,
  detail: `The page in this window comes from ${label}. If you allow it, that host can use this computer's microphone for voice whenever one of its windows is open. Quorvane asks again after you quit it.`,
  buttons: ['Allow', "Don't Allow"],
  ...REFUSED_BY_DEFAULT,
  noLink: true,
});

export function pageSheet(label: string, { isQuestion, text }: PageBox): MessageBoxOptions {
  const clean = sanitizeRemoteText(text.slice(0, MAX_PAGE_TEXT_CHARS), MAX_PAGE_TEXT_CHARS, {
    keepNewlines: true,
  });
  return {
    title: `SSH: ${label}`,
    message: `The page from ${label} says:`,
    detail: firstLines(clean),
    ...(isQuestion ? { buttons: ['OK', 'Cancel'], ...REFUSED_BY_DEFAULT } : { buttons: ['OK'] }),
  };
}

export function organizationSignInSheet(label: string, provider: string): MessageBoxOptions {
  const [, pool, name] = WORKFORCE_PROVIDER_RE.exec(provider) ?? [];
  const who = pool
    ? `Workforce pool: ${pool}  Provider: ${name}`
    : `Identity provider: ${provider}`;
  return {
    type: 'question',
    title: 'Sign in',
    message: `Sign in to your organization for ${label}?`,
    detail: `Continue only if you just chose to sign in with your organization in this window. ${label} will get access to your organization's Brackwell Cloud account.\n${who}`,
    buttons: ['Sign In', 'Cancel'],
    ...REFUSED_BY_DEFAULT,
  };
}

export function loopbackSignInSheet(label: string, origin: string): MessageBoxOptions {
  const host = sanitizeRemoteText(URL.parse(origin)?.host ?? origin, 200);
  return {
    type: 'question',
    title: 'Sign in',
    message: `Finish this sign-in on ${label}?`,
    detail: `Continue only if you just chose to sign in from the ${label} window. Your browser opens the sign-in page; once you sign in, ${label} gets access to that account.\nSign-in page: ${host}`,
    buttons: ['Continue', 'Cancel'],
    ...REFUSED_BY_DEFAULT,
  };
}

/** The user was just choosing a file, so Return goes on with that. */
export const configRefusedSheet = (message: string, detail: string): MessageBoxOptions => ({
  type: 'warning',
  title: 'Choose another SSH config file',
  message,
  detail,
  buttons: ['Choose Another File…', 'Cancel'],
  defaultId: 0,
  cancelId: 1,
  noLink: true,
});
