/** Stands where the application imports `electron`. */
import { app } from './app.ts';
import { webContents } from './contents.ts';
import { dialog, nativeTheme } from './dialog.ts';
import { Menu, MenuItem } from './menu.ts';
import { ipcMain } from './messaging/ipc.ts';
import { MessageChannelMain } from './messaging/ports.ts';
import { net } from './net.ts';
import { Notification } from './notification.ts';
import { powerSaveBlocker } from './power.ts';
import { screen } from './screen.ts';
import { protocol, session } from './session.ts';
import { systemPreferences } from './systemPreferences.ts';
import { shell } from './systemShell.ts';
import { Tray } from './tray.ts';
import { View, WebContentsView } from './views.ts';
import { BaseWindow, BrowserWindow } from './windows.ts';

export {
  app,
  BaseWindow,
  BrowserWindow,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  MessageChannelMain,
  Notification,
  nativeTheme,
  net,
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
