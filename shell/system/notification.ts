/*
 * Tracks open notifications in a shared list that `show` adds to and `close` removes from.
 */
import { app } from '../app/app.ts';
import { ElectronObject } from '../electronObject.ts';

type Supported = Pick<Electron.Notification, 'title' | 'body' | 'silent' | 'show' | 'close'>;

/** Open notifications, the oldest first. */
export const shownNotifications: Notification[] = [];

export class Notification extends ElectronObject implements Supported {
  title: string;
  body: string;
  silent: boolean;

  constructor(options: Electron.NotificationConstructorOptions = {}) {
    super();
    this.title = options.title ?? '';
    this.body = options.body ?? '';
    this.silent = options.silent ?? false;
  }

  show(): void {
    // On Windows, without a `userModelId` the call does nothing and reports no error.
    if (process.platform === 'win32' && !app.userModelId) return;
    if (!shownNotifications.includes(this)) shownNotifications.push(this);
  }

  close(): void {
    const index = shownNotifications.indexOf(this);
    // Only a listed notification emits `close`, so closing twice emits once.
    if (index < 0) return;
    shownNotifications.splice(index, 1);
    this.emit('close', {});
  }
}
