import { spawn } from 'node:child_process';
import { serialize } from 'node:v8';
import { Notification, type Session, shell, type WebContents } from 'electron';
import { atMostPerSecond } from '../../util/rateLimits.ts';
import { isRemoteContents, remoteBackendOf } from '../backends.ts';
import { bringToFront } from '../bringToFront.ts';
import { interruptionLimitPerPage, limitEachPage } from '../interruptions.ts';
import { getHubWebContents, getLocalHubPageWindows } from '../registry.ts';
import type { Handlers } from './channelHandlers.ts';
import { windowForSender } from './senders.ts';

// Limits for notifications of SSH hosts' pages.
const MAX_TITLE_CHARS = 200;
const MAX_BODY_CHARS = 1000;
/** Size of the payload that a page gets back when its notification is clicked. It is kept in memory until then. */
const MAX_PAYLOAD_BYTES = 2 ** 16;
/** Counts each page of an SSH host by itself, so that no host uses up another one's notifications. */
const mayHostNotify = limitEachPage(() => atMostPerSecond(3));
const mayOpenSettings = interruptionLimitPerPage();

/** Commands that open the notification settings of Linux desktops. The first one that exists is used. */
const LINUX_SETTINGS = [
  'gnome-control-center notifications',
  'systemsettings kcm_notifications',
  'xfce4-notifyd-config',
  'gnome-control-center',
  'systemsettings',
];
/** The shell's exit code for a command that doesn't exist. */
const COMMAND_NOT_FOUND = 127;

/**
 * The last notifications of local pages and of each SSH host, by their session. Referenced here, since Electron emits no
 * "click" for a notification that was garbage-collected.
 */
const keptNotifications = new WeakMap<Session, Notification[]>();
/** Number of notifications kept for each session. */
const MAX_KEPT_NOTIFICATIONS = 100;

interface PageNotification {
  title?: string;
  body?: string;
  silent?: boolean;
  payload?: unknown;
}

export const notificationHandlers: Handlers = {
  'notification:send': ({ sender }, options) => notify(sender, (options ?? {}) as PageNotification),
  'notification:open-system-preferences': ({ sender }) => {
    if (mayOpenSettings(sender)) openNotificationSettings();
  },
};

function notify(sender: WebContents, options: PageNotification): void {
  const { silent = false, payload } = options;
  const isRemote = isRemoteContents(sender);
  if (isRemote && !mayHostNotify(sender)) return;
  if (isRemote && serialize(payload).length > MAX_PAYLOAD_BYTES) return;
  const { title, body } = isRemote
    ? remoteNotification(remoteBackendOf(sender)?.label ?? 'SSH', options)
    : options;
  const notification = new Notification({ title, body, silent });
  notification.on('click', () => {
    // Looked up at the click, as windows may have closed since.
    const window = isRemote ? windowForSender(sender) : getLocalHubPageWindows()[0];
    if (!window) return;
    bringToFront(window);
    if (payload) getHubWebContents(window)?.send('notification:clicked', payload);
  });
  notification.show();
  const kept = [...(keptNotifications.get(sender.session) ?? []), notification];
  keptNotifications.set(sender.session, kept.slice(-MAX_KEPT_NOTIFICATIONS));
}

/** The notification of an SSH host's page, cut to length and with the host's name in the title. */
export function remoteNotification(label: string, { title, body }: PageNotification) {
  const own = truncate(title, MAX_TITLE_CHARS);
  return {
    title: truncate(own ? `${label}: ${own}` : label, MAX_TITLE_CHARS),
    body: truncate(body, MAX_BODY_CHARS),
  };
}

function truncate(text: unknown, most: number): string {
  if (typeof text !== 'string') return '';
  return text.length > most ? `${text.slice(0, most - 1)}…` : text;
}

function openNotificationSettings(): void {
  switch (process.platform) {
    case 'darwin':
      void shell.openExternal('x-apple.systempreferences:com.apple.preference.notifications');
      return;
    case 'win32':
      void shell.openExternal('ms-settings:notifications');
      return;
    case 'linux':
      runFirstFound(LINUX_SETTINGS);
  }
}

/** Runs the first command whose program exists, and doesn't wait for its end. */
export function runFirstFound([command, ...others]: readonly string[]): void {
  if (!command) return;
  const child = spawn(command, { shell: true, detached: true, stdio: 'ignore' });
  child.on('exit', (code) => {
    if (code === COMMAND_NOT_FOUND) runFirstFound(others);
  });
  child.on('error', (error) => console.error(`Could not run ${command}:`, error));
  child.unref();
}
