import { BaseWindow, type BrowserWindow, type Session, session, type WebContents } from 'electron';

/** The SSH host whose page a window shows, instead of the local language server's. */
export interface RemoteBackendInfo {
  kind: 'ssh';
  /** 12 lower-case hexadecimal digits. */
  hostId: string;
  /** The host as the user named it. */
  label: string;
}

/** The hosts of SSH windows, by the id of their page. */
const remoteBackends = new Map<number, RemoteBackendInfo>();
/** The browsing sessions of SSH hosts. Each host has its own. */
const remoteSessions = new WeakSet<Session>();

/** Marks a browsing session as a host's. Call this before it has any page, so that none passes for a local one. */
export function markRemoteSession(session: Session): void {
  remoteSessions.add(session);
}

/** Marks a window as a host's, and so all pages of its browsing session. */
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

/** Whether a page belongs to an SSH host. Assumed for a destroyed page, since local pages have more rights. */
export function isRemoteContents(contents: WebContents | undefined): boolean {
  if (!contents) return false;
  return contents.isDestroyed() || remoteSessions.has(contents.session);
}

/** Whether a Hub window shows the local language server. */
export function isLocalAppWindow(window: BaseWindow): boolean {
  if (window.isDestroyed()) return false;
  const { webContents } = window as BrowserWindow;
  // Local windows with several views may have no page of their own.
  if (!webContents) return true;
  if (webContents.isDestroyed()) return false;
  return webContents.session === session.defaultSession && !remoteBackends.has(webContents.id);
}
