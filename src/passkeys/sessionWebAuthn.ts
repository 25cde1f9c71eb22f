/** Sets browsing sessions up for pages that sign in with passkeys. */
import { session as electronSession, type Session } from 'electron';
import { getPageScriptPath } from '../util/paths.ts';
import {
  type AccountChooserOptions,
  CHOOSER_DEFAULTS,
  chooseAccount,
  closeAccountBoxes,
} from './accountChooser.ts';
import { type CableIpcOptions, registerCableWebAuthnIpcHandlers } from './cableIpc.ts';
import { cancelCableForGuest } from './cableSignIns.ts';

/** The preload script that the logging library registers in sessions. Pages of guests must not get it. */
const LOG_WRITER_SCRIPT_ID = 'electron-log-preload';
const LOG_WRITER_SCRIPT_FILE = /(^|[/\\])electron-log-preload\.js$/i;

interface WebAuthnSessionOptions extends Partial<AccountChooserOptions> {
  defaultSession?: Session;
}

/**
 * Returns the function that sets up a session. Each call removes the log writer's preload script, all else is
 * done once.
 */
export function createWebAuthnSessionConfigurator(options: WebAuthnSessionOptions = {}) {
  const chooser = { ...CHOOSER_DEFAULTS, ...options };
  const configured = new WeakSet<Session>();
  return (session: Session): void => {
    const isDefault = session === (options.defaultSession ?? electronSession.defaultSession);
    if (!isDefault) stripLogWriterFrameScriptFromSession(session);
    if (configured.has(session)) return;
    configured.add(session);
    if (!isDefault) registerFrameScript(session);
    session.on('select-webauthn-account', async (_event, details, answer) => {
      const choice = chooseAccount(details, chooser).catch((error) => {
        console.warn('[WebAuthn] Failed to select WebAuthn account:', error);
      });
      // Must be called exactly once: the page waits for it.
      answer((await choice) ?? null);
    });
  };
}

export const configureSessionWebAuthn = createWebAuthnSessionConfigurator();

/** What the built-in browser needs so that pages in its tabs can use passkeys. */
export const tabPasskeys = {
  configureSessionWebAuthn,
  cancelForGuest(guestId: number): void {
    cancelCableForGuest(guestId);
    closeAccountBoxes(guestId);
  },
};

/**
 * Registers the IPC handlers for sign-ins by phone on macOS. Elsewhere there is no scanner for the phone's
 * Bluetooth adverts.
 */
export function configurePlatformWebAuthn(options: CableIpcOptions): void {
  const { platform = process.platform } = options;
  if (platform === 'darwin') registerCableWebAuthnIpcHandlers(options);
}

function registerFrameScript(session: Session): void {
  try {
    session.registerPreloadScript({
      type: 'frame',
      id: 'guest-webauthn',
      filePath: getPageScriptPath('guestWebAuthn'),
    });
  } catch (error) {
    console.warn('[WebAuthn] Failed to register <webview> WebAuthn preload script:', error);
  }
}

function stripLogWriterFrameScriptFromSession(session: Session): void {
  for (const { id, filePath } of session.getPreloadScripts()) {
    if (id === LOG_WRITER_SCRIPT_ID || LOG_WRITER_SCRIPT_FILE.test(filePath)) {
      session.unregisterPreloadScript(id);
    }
  }
}
