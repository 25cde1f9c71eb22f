// Texts and buttons of all message boxes about SSH hosts. Where a host can cause the box, the default button refuses.
import type { MessageBoxOptions } from 'electron';
import type { ServerProcess } from '../displace.ts';
import type { OtherHost, RemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { codeAndLogs, detailOf, explanationOf } from '../errors/userTexts.ts';

/** An older server that the user can replace or keep. */
export interface ReplaceOffer {
  server: ServerProcess;
  /** Number of open terminals. Missing if the server can't tell. */
  terminals?: number;
}

/** An `alert` of a host's page, or a `confirm` if `isQuestion` is set. */
export interface PageBox {
  isQuestion: boolean;
  text: string;
}

/** The name of a workforce provider, as `classifyOpenUrl` accepts it. */
const WORKFORCE_PROVIDER_RE = /^locations\/global\/workforcePools\/([^/]+)\/providers\/([^/]+)$/;

/** Lines of a host's text in a message box. Boxes can't scroll, so more could push the buttons off the screen. */
const MAX_BOX_LINES = 30;
/** Characters of the text in an `alert` or `confirm` of a host's page. */
const MAX_PAGE_TEXT_CHARS = 2000;

/** Makes the second button, "Cancel" or the like, the default one. */
const REFUSED_BY_DEFAULT = { defaultId: 1, cancelId: 1 };

/** Cuts a text to the lines that a message box can show. */
export const firstLines = (text: string) => text.split('\n').slice(0, MAX_BOX_LINES).join('\n');

const shortVersion = (version: string) => sanitizeRemoteText(version, 64);

/** Asks whether to stop the server that another machine with the same home directory runs. */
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
  // The server doesn't tell whether its conversations run agents or tasks, so both are named.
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

/** Tells why a config file can't be used. The default button lets the user choose another one. */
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
