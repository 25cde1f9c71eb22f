import { app, type Session, type WebContents } from 'electron';
import { isBrowserStreamSession } from '../browserStream/capture/captureSession.ts';
import { configureWebviewBrowserContents } from '../guest/configureGuest.ts';
import { deviceChooserController } from '../guest/devices/deviceChooser.ts';
import { isScriptJailSession } from '../guest/jail/jailSession.ts';
import { configureSessionPromptPreload } from '../guest/prompts/guestPromptController.ts';
import { isAskedForPage } from '../guest/session/requestsForPages.ts';
import { configureSessionWebAuthn } from '../passkeys/sessionWebAuthn.ts';
import { isRemoteContents } from '../windows/backends.ts';

/**
 * Prepares each new browsing session and page for the built-in browser. Hardened sessions, such as those of script
 * jails, are left as they are.
 */
export function prepareNewSessionsAndPages(
  configureWebviewSessionProxy: (session: Session) => Promise<void>,
): void {
  app.on('session-created', (session) => {
    if (isHardened(session)) return;
    configureSessionWebAuthn(session);
    configureSessionPromptPreload(session);
  });
  refuseClientCertificates();
  app.on('web-contents-created', (_event, contents) => {
    const { session } = contents;
    if (isHardened(session) || isRemoteContents(contents)) return;
    refuseBluetoothDevices(contents);
    deviceChooserController.configureSession(session);
    configureSessionWebAuthn(session);
    configureSessionPromptPreload(session);
    if (contents.getType() !== 'webview') return;
    configureWebviewBrowserContents(contents);
    void configureWebviewSessionProxy(session);
  });
}

/**
 * Gives no site a client certificate, which can name the user. By default Electron sends the first one installed.
 * Pages of SSH hosts have the same rule in their own hardening.
 */
function refuseClientCertificates(): void {
  app.on('select-client-certificate', (event, contents, server, _certificates, choose) => {
    // Service workers and the application itself may need one, but not for an icon that a page has named.
    if (contents ? isRemoteContents(contents) : !isAskedForPage(server)) return;
    event.preventDefault();
    choose();
  });
}

/** Gives the page no Bluetooth device. By default Electron gives it the first one in reach. */
function refuseBluetoothDevices(contents: WebContents): void {
  contents.on('select-bluetooth-device', (event, _devices, choose) => {
    event.preventDefault();
    choose('');
  });
}

const isHardened = (session: Session): boolean =>
  isScriptJailSession(session) || isBrowserStreamSession(session);
