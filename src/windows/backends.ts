import { BaseWindow, type BrowserWindow, type Session, session, type WebContents } from 'electron';

/** What a window shows in place of the local language server. */
export interface RemoteBackendInfo {
  kind: 'ssh';
  /** 12 lower-case hexadecimal digits. */
  hostId: string;
  /** The host as the user named it. */
  label: string;
}

/** Keyed by the page's number, so that whatever stands for the page finds its entry. */
const remoteBackends = new Map<number, RemoteBackendInfo>();
/** Each host's pages have a browsing session of their own. */
const remoteSessions = new WeakSet<Session>();

/** From now on no page of the session passes for a local one. To be called before it has any. */
export function markRemoteSession(session: Session): void {
  remoteSessions.add(session);
}

/** From now on the window never passes for a local one, nor does any page of its session. */
export function registerRemoteWindow(window: BrowserWindow, info: RemoteBackendInfo): void {
  const { webContents } = window;
  const { id } = webContents;
  remoteBackends.set(id, info);
  markRemoteSession(webContents.session);
  const forget = () => remoteBackends.delete(id);
  window.once('closed', forget);
  webContents.once('destroyed', forget);
}

export function remoteBackendOf(contents: WebContents | undefined): RemoteBackendInfo | undefined {
  return contents && !contents.isDestroyed() ? remoteBackends.get(contents.id) : undefined;
}

export function remoteBackendOfWindow(window: BaseWindow): RemoteBackendInfo | undefined {
  return window.isDestroyed() ? undefined : remoteBackendOf((window as BrowserWindow).webContents);
}

/** The open windows of a host, the oldest first. */
export function windowsForHost(hostId: string): BrowserWindow[] {
  const isOfHost = (window: BaseWindow): window is BrowserWindow =>
    remoteBackendOfWindow(window)?.hostId === hostId;
  return BaseWindow.getAllWindows().filter(isOfHost);
}

/**
 * Whether a sender belongs to an SSH window. A destroyed page counts as one: nobody can tell any
 * more, and what is local may do more.
 */
export function isRemoteContents(contents: WebContents | undefined): boolean {
  if (!contents) return false;
  return contents.isDestroyed() || remoteSessions.has(contents.session);
}

/** Whether a Hub window shows the local language server. */
export function isLocalAppWindow(window: BaseWindow): boolean {
  if (window.isDestroyed()) return false;
  const { webContents } = window as BrowserWindow;
  // A window of stacked views may have no page of its own.
  if (!webContents) return true;
  if (webContents.isDestroyed()) return false;
  return webContents.session === session.defaultSession && !remoteBackends.has(webContents.id);
}
