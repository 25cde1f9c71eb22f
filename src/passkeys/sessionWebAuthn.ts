/** Prepares browsing sessions for pages that sign in with passkeys. */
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

/** How the library that writes the log puts its script into the frames of a session. */
const LOG_WRITER_SCRIPT_ID = 'electron-log-preload';
const LOG_WRITER_SCRIPT_FILE = /(^|[/\\])electron-log-preload\.js$/i;

interface WebAuthnSessionOptions extends Partial<AccountChooserOptions> {
  defaultSession?: Session;
}

/** Each call takes the log writer's script out of the session. All else is done once. */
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
      // The page waits until it is told, which must happen once.
      answer((await choice) ?? null);
    });
  };
}

export const configureSessionWebAuthn = createWebAuthnSessionConfigurator();

/** What the tabs of the built-in browser do for their pages. */
export const tabPasskeys = {
  configureSessionWebAuthn,
  cancelForGuest(guestId: number): void {
    cancelCableForGuest(guestId);
    closeAccountBoxes(guestId);
  },
};

/** Pages reach phones on macOS alone: elsewhere nothing listens for their adverts. */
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
