/** Stands where the application imports `electron`. */
import { app } from './app.ts';
import { webContents } from './contents.ts';
import { dialog, nativeTheme } from './dialog.ts';
import { ipcMain } from './messaging/ipc.ts';
import { offer } from './offered.ts';
import { screen } from './screen.ts';
import { session } from './session.ts';
import { shell } from './systemShell.ts';
import { View, WebContentsView } from './views.ts';
import { BaseWindow, BrowserWindow } from './windows.ts';

export {
  app,
  BaseWindow,
  BrowserWindow,
  dialog,
  ipcMain,
  nativeTheme,
  screen,
  session,
  shell,
  View,
  WebContentsView,
  webContents,
};

export default offer('electron', {
  app,
  BaseWindow,
  BrowserWindow,
  dialog,
  ipcMain,
  nativeTheme,
  screen,
  session,
  shell,
  View,
  WebContentsView,
  webContents,
});
