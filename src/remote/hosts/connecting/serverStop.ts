import type { BaseWindow } from 'electron';
import { remoteBackendOfWindow, windowsForHost } from '../../../windows/backends.ts';
import { showBox } from '../../../windows/showBox.ts';
import type { RemoteQuestions } from '../../questions/remoteQuestions.ts';
import { stopSheet } from '../../questions/sheets.ts';
import { reportError } from '../failures.ts';
import type { HostEntry, Hosts, UpLink } from '../hostEntry.ts';

interface StopOptions {
  hosts: Hosts;
  questions: RemoteQuestions;
}

/** Index of "Stop Server" in the question's buttons. */
const STOP_BUTTON = 0;

/** Asks the user whether to stop the server of a window's host. If so, stops it and closes the host's windows. */
export async function confirmAndStopServer(window: BaseWindow, options: StopOptions) {
  const { hosts, questions } = options;
  const host = hosts.get(remoteBackendOfWindow(window)?.hostId ?? '');
  if (!host || host.stopPhase) return;
  const { link } = host;
  if (link.state !== 'up') return questions.tellNotConnected(window, host.label);
  try {
    host.stopPhase = 'asking';
    if (!(await isConfirmed(window, host, link)) || host.disposed) return;
    if (host.link !== link) {
      void questions.tellNotConnected(window, host.label);
      return;
    }
    host.stopPhase = 'stopping';
    if (!(await stop(window, host, link, questions))) return;
    console.log(`[SSH] Stopped the remote server on ${host.label}.`);
    const windows = windowsForHost(host.hostId);
    // Before the windows close, so that none of them tells of a lost connection.
    hosts.dispose(host);
    for (const each of windows) each.close();
  } finally {
    host.stopPhase = undefined;
  }
}

/** Asks for confirmation. The user has caused the question, so a click counts at once. */
async function isConfirmed(
  window: BaseWindow,
  { label }: HostEntry,
  { connection }: UpLink,
): Promise<boolean> {
  const sheet = { ...stopSheet(label), signal: connection.closedSignal };
  return (await showBox(window, sheet)) === STOP_BUTTON;
}

async function stop(
  window: BaseWindow,
  host: HostEntry,
  link: UpLink,
  questions: RemoteQuestions,
): Promise<boolean> {
  try {
    await link.connection.stopRemoteServer();
    return true;
  } catch (error) {
    // If the connection was lost, `Reconnector` has told the user.
    if (host.link === link) {
      reportError(questions, window, host, 'Could not stop the SSH server', error);
    }
    return false;
  }
}
