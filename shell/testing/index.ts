/** The one door through which tests look behind the `electron` module. */
export { switches } from '../app/commandLine.ts';
export { takeInstanceLock } from '../app/instanceLock.ts';
export { WebContents } from '../contents/contents.ts';
export { Chromium } from '../engine/chromium.ts';
export { Engine } from '../engine/engine.ts';
export { Forwarder } from '../engine/forwarder.ts';
export { SHELL_ENTRY, SHELL_ENVIRONMENT, SHELL_NODE_OPTIONS } from '../launch.ts';
export type { IpcReceiver } from '../messaging/ipc.ts';
export { testAuthorities } from '../session/certificates.ts';
export { devices } from '../session/devices.ts';
export { state } from '../state.ts';
export { errorBoxes, openBoxes, openFileDialogs } from '../system/dialog.ts';
export { shownNotifications } from '../system/notification.ts';
export { opened } from '../system/systemShell.ts';
export { closePopup, itemsOf, popup } from '../windows/menu.ts';
export { BaseWindow } from '../windows/windows.ts';
export { clickWindow, pressKeys, typeText } from './input.ts';
export { windowPicture } from './picture.ts';
