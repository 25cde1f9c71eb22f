/*
 * Shows a window that copies the older product's data and then lets the user choose whether to
 * download the separate IDE. The main process tells the page when the copying is over, and the
 * page sends back the choice when the button is pressed. The promise for the caller follows the
 * window alone, so an installation goes on after it has resolved.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app, BrowserWindow, nativeTheme } from 'electron';
import { pageAddress } from '../../util/html.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import { COMPLETE, SETUP_COMPLETE } from './channels.ts';
import { copyOldData } from './copyOldData.ts';
import { downloadAndInstallIde } from './downloadAndInstall.ts';
import { getWizardHtml, WIZARD_BACKGROUND } from './wizardHtml.ts';

/** Shows the wizard. Resolves when the user has pressed its button or closed its window. Never rejects. */
export function showIdeInstallWizard(): Promise<void> {
  const window = new BrowserWindow({
    width: 720,
    height: 580,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    titleBarStyle: 'hidden',
    trafficLightPosition: { x: 12, y: 12 },
    backgroundColor: WIZARD_BACKGROUND[nativeTheme.shouldUseDarkColors ? 'dark' : 'light'],
    show: false,
    webPreferences: { preload: getPageScriptPath('wizardBridge') },
  });
  // Bound to this window's contents, so messages from other windows don't arrive here. The value
  // comes from the page, hence the strict comparison with `true`.
  window.webContents.ipc.handle(COMPLETE, (_event, shouldDownload: unknown) => {
    window.close();
    if (shouldDownload === true) installInBackground();
  });
  // The copying starts only once the window can be seen.
  window.once('ready-to-show', () => {
    window.show();
    void setUp(window);
  });
  loadPage(window).catch((error) => {
    // The user can't close a window that never shows, and the start waits for its end.
    if (window.isDestroyed()) return;
    console.error('[IDE Wizard] Failed to load the page:', error);
    window.destroy();
  });
  // Closing by button, by the user or through `destroy` all end in this event. The listener is
  // added before the failure handler above can run, so the event can't be missed.
  return new Promise((resolve) => window.once('closed', resolve));
}

async function loadPage(window: BrowserWindow): Promise<void> {
  // The page gets its icon and script inside the HTML, which is then loaded from a single address.
  const html = getWizardHtml(await readIcon(), await readFile(getPageScriptPath('wizard'), 'utf8'));
  await window.loadURL(pageAddress(html));
}

/**
 * Gives an empty string if the icon is missing or unreadable, so that the wizard still appears.
 */
async function readIcon(): Promise<string> {
  const path = join(app.getAppPath(), 'icon.png');
  if (!existsSync(path)) {
    console.warn(`[IDE Wizard] Icon not found at ${path}`);
    return '';
  }
  try {
    return await readFile(path, 'base64');
  } catch (error) {
    console.error(`[IDE Wizard] Failed to read icon: ${error}`);
    return '';
  }
}

async function setUp(window: BrowserWindow): Promise<void> {
  await copyOldData();
  // The user may have closed the window during the copy, and using its contents would then throw.
  if (!window.isDestroyed()) window.webContents.send(SETUP_COMPLETE);
}

/**
 * Nothing waits for the installation, so its errors must be caught here or they would become
 * unhandled rejections.
 */
function installInBackground(): void {
  console.log('[IDE Wizard] Background download requested. Starting installation in background...');
  downloadAndInstallIde().catch((error) => {
    console.error(`[IDE Wizard] Background download/install failed: ${error}`);
  });
}
