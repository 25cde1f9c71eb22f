/**
 * The module that the application gets when it imports `electron`. Classes that it exports only as objects have files
 * of their own: `WebFrameMain` is in page/frames.ts, `Debugger` and `NavigationHistory` are in contents,
 * `WebRequest`, `ClientRequest` and `DownloadItem` in session.
 */
import { app } from './app/app.ts';
import { screen } from './app/screen.ts';
import { webContents } from './contents/contents.ts';
import { ipcMain } from './messaging/ipc.ts';
import { MessageChannelMain } from './messaging/ports.ts';
import { net } from './session/net.ts';
import { protocol, session } from './session/session.ts';
import { autoUpdater } from './system/autoUpdater.ts';
import { dialog } from './system/dialog.ts';
import { nativeImage } from './system/nativeImage.ts';
import { nativeTheme } from './system/nativeTheme.ts';
import { Notification } from './system/notification.ts';
import { powerMonitor } from './system/powerMonitor.ts';
import { powerSaveBlocker } from './system/powerSaveBlocker.ts';
import { systemPreferences } from './system/systemPreferences.ts';
import { shell } from './system/systemShell.ts';
import { Menu, MenuItem } from './windows/menu.ts';
import { Tray } from './windows/tray.ts';
import { View, WebContentsView } from './windows/views.ts';
import { BaseWindow, BrowserWindow } from './windows/windows.ts';

export {
  app,
  autoUpdater,
  BaseWindow,
  BrowserWindow,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  MessageChannelMain,
  Notification,
  nativeImage,
  nativeTheme,
  net,
  powerMonitor,
  powerSaveBlocker,
  protocol,
  screen,
  session,
  shell,
  systemPreferences,
  Tray,
  View,
  WebContentsView,
  webContents,
};
