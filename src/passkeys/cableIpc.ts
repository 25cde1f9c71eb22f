/** IPC handlers for pages of the built-in browser that want to sign in with a passkey on the user's phone. */
import {
  app,
  type BaseWindow,
  type IpcMainInvokeEvent,
  ipcMain,
  type Rectangle,
  type WebContents,
} from 'electron';
import type { GuestHostContext } from '../guest/guestHosts.ts';
import { isRecord } from '../util/isRecord.ts';
import { pageCall } from '../util/pageCall.ts';
import { HEADLESS } from '../util/runMode.ts';
import { within } from '../util/within.ts';
import { isMainFrame } from '../windows/ipc/senders.ts';
import {
  getFocusedHubWindow,
  getHubWindows,
  resolveHubWindowFromWebContents,
} from '../windows/registry.ts';
import {
  CABLE_AVAILABLE_CHANNEL,
  CABLE_CANCEL_ASSERTION_CHANNEL,
  CABLE_GET_ASSERTION_CHANNEL,
  type CableAssertionRequest,
  type CableAssertionResult,
} from './assertionTypes.ts';
import { cancelCableGetAssertion, isSigningIn, runSignIn } from './cableSignIns.ts';
import {
  isCableBleScannerAvailable,
  resolveCableBleScannerBinaryPath,
} from './phone/bleScanner.ts';
import { isUserActiveIn, noteSheetClosedByUser } from './recentUserInput.ts';
import { relyingPartyOf } from './rpId.ts';

/**
 * Limits how long `placeOf` waits for the host page, in milliseconds, so that one that never
 * answers can't hold up the sign-in.
 */
const PROBE_TIMEOUT_MS = 2000;
/**
 * Used for a hidden page and for a webview that its host page can't show. The bracketed name
 * matters: the preload script looks for such names in the text to choose the error that the page
 * gets.
 */
const NOT_VISIBLE = '[NotAllowedError] WebAuthn caBLEv2 requires a visible <webview>';

/** Where the sheet with the QR code opens. */
export interface SheetPlace {
  /**
   * Undefined if no hub window is open.
   */
  parentWindow: BaseWindow | undefined;
  /**
   * Missing for tabs that aren't webviews, and undefined if the host page couldn't be asked.
   */
  webviewOffsetInParent?: Rectangle;
  /** Called when the user closes the sheet, but not when the sign-in closes it. */
  onUserClosed?(): void;
}

/**
 * Only the tab lookup is required. The other members fall back to the running platform,
 * `hasScanner` and `askPhone`.
 */
export interface CableIpcOptions {
  /** Returns the state of the tab with this page, or null if it is no tab. */
  resolveWcvTab(guestId: number): GuestHostContext | null;
  platform?: NodeJS.Platform;
  isScannerAvailable?(platform: NodeJS.Platform): boolean;
  performAssertion?(
    request: CableAssertionRequest,
    origin: string,
    interruption: AbortController,
    place: SheetPlace,
  ): Promise<CableAssertionResult>;
}

/**
 * Call this once per process, as `ipcMain.handle` throws if a channel already has a handler.
 */
export function registerCableWebAuthnIpcHandlers(options: CableIpcOptions): void {
  const { resolveWcvTab, platform = process.platform } = options;
  const { isScannerAvailable = hasScanner, performAssertion = askPhone } = options;
  // Yields 'webview', the state of a tab, or null for a sender that is no guest. Only the tab
  // state has flags to check, so `requireMayAsk` tells the two guests apart by the string.
  const guestOf = (sender: WebContents) =>
    sender.getType() === 'webview' ? 'webview' : resolveWcvTab(sender.id);

  /** Returns the origin of a page that may open a sheet over what its user sees. Throws for any other page. */
  const requireMayAsk = (event: IpcMainInvokeEvent, request: Partial<CableAssertionRequest>) => {
    // Nothing here awaits, and `runSignIn` registers the sign-in before it first waits. So no
    // second request can slip in between the check for a running sign-in and its registration.
    const { sender, senderFrame } = event;
    refuseUnless(
      platform === 'darwin',
      '[NotAllowedError] caBLEv2 hybrid transport is only supported on macOS',
    );
    // A request that wasn't an object arrives as `{}` and is refused here. The id is what a later
    // cancellation has to match.
    const { requestId } = request;
    refuseUnless(
      typeof requestId === 'string' && requestId !== '',
      '[TypeError] Missing WebAuthn requestId',
    );
    // Comes before `guestOf`, since Electron throws its own error when a destroyed WebContents is
    // used.
    refuseUnless(!sender.isDestroyed(), '[NotAllowedError] Sender WebContents is destroyed');
    const guest = guestOf(sender);
    refuseUnless(
      guest,
      '[SecurityError] WebAuthn caBLEv2 IPC is restricted to built-in browser guests',
    );
    refuseUnless(
      isMainFrame(event),
      '[SecurityError] WebAuthn caBLEv2 IPC is restricted to the top-level frame',
    );
    // The frame may be gone already. Its origin then becomes '' and is refused below, as is
    // 'null', the text of opaque origins such as those of sandboxed pages.
    const { origin = '', visibilityState } = senderFrame ?? {};
    refuseUnless(
      origin !== '' && origin !== 'null',
      '[SecurityError] WebAuthn caBLEv2 requires a non-opaque origin',
    );
    // The result is dropped: the call is here for the error that it can throw.
    relyingPartyOf(request.rpId, origin);
    refuseUnless(visibilityState !== 'hidden', NOT_VISIBLE);
    // `visibilityState` isn't enough, as Chromium reports parked tabs as visible.
    refuseUnless(
      guest === 'webview' ||
        (guest.visible && !guest.isAgentStepActive && !guest.remoteControlActive),
      '[NotAllowedError] WebAuthn caBLEv2 requires the visible, user-controlled browser tab',
    );
    refuseUnless(
      isUserActiveIn(sender),
      '[NotAllowedError] WebAuthn caBLEv2 requires a focused <webview> or recent user interaction',
    );
    // A second entry would replace the first in the map, and the first sign-in could no longer be
    // cancelled. A cancelled one leaves the map at once, so the page may ask again right away.
    refuseUnless(
      !isSigningIn(sender.id),
      '[NotAllowedError] A WebAuthn ceremony is already active for this frame',
    );
    return { requestId, origin };
  };

  // Answers false instead of throwing, and checks neither origin nor user activity. Those are left
  // to the request itself.
  ipcMain.handle(CABLE_AVAILABLE_CHANNEL, ({ sender }) => {
    return !sender.isDestroyed() && guestOf(sender) !== null && isScannerAvailable(platform);
  });
  ipcMain.handle(CABLE_GET_ASSERTION_CHANNEL, async (event, request: unknown) => {
    const { sender } = event;
    const { requestId, origin } = requireMayAsk(event, isRecord(request) ? request : {});
    // The sign-in is registered before its place is looked up, so a cancellation or navigation
    // during the probe already reaches `interruption`.
    return runSignIn(sender, requestId, async (interruption) => {
      const place = {
        ...(await placeOf(sender)),
        onUserClosed: () => noteSheetClosedByUser(sender),
      };
      // `placeOf` doesn't watch the signal. Without this line, a sign-in cancelled during the
      // probe would still go on to the phone. It throws the reason given to `abort`, whose
      // bracketed name survives to the preload script.
      interruption.signal.throwIfAborted();
      return performAssertion(request as CableAssertionRequest, origin, interruption, place);
    });
  });
  ipcMain.handle(CABLE_CANCEL_ASSERTION_CHANNEL, ({ sender }, requestId: unknown) => {
    // The id may be of any type, as it is only compared. If it isn't that of the running sign-in,
    // nothing happens.
    cancelCableGetAssertion(requestId, sender.id);
  });
}

function refuseUnless(isMet: unknown, refusal: string): asserts isMet {
  if (!isMet) throw new Error(refusal);
}

const scannerPath = () =>
  resolveCableBleScannerBinaryPath({
    isPackaged: app.isPackaged,
    resourcesPath: process.resourcesPath,
    appPath: app.getAppPath(),
  });

const hasScanner = (platform: NodeJS.Platform) =>
  isCableBleScannerAvailable(scannerPath(), platform);

async function placeOf(guest: WebContents): Promise<SheetPlace> {
  // Prefers the window that holds the guest, then the focused one, then the first in the list.
  const parentWindow =
    resolveHubWindowFromWebContents(guest) ?? getFocusedHubWindow() ?? getHubWindows()[0];
  const host = guest.getType() === 'webview' ? guest.hostWebContents : null;
  if (!host || host.isDestroyed()) return { parentWindow };
  // A failed script yields undefined, which is kept apart from null: undefined opens the sheet
  // without an offset, while null refuses the request.
  const probe: Promise<Rectangle | null | undefined> = host
    .executeJavaScript(pageCall('webviewPlace', guest.id))
    .catch(() => undefined);
  const webviewOffsetInParent = await within(PROBE_TIMEOUT_MS, probe);
  refuseUnless(webviewOffsetInParent !== null, NOT_VISIBLE);
  return { parentWindow, webviewOffsetInParent };
}

const askPhone: Required<CableIpcOptions>['performAssertion'] = async (
  request,
  origin,
  interruption,
  { parentWindow, webviewOffsetInParent, onUserClosed },
) => {
  // These modules are only loaded for the first sign-in.
  const [{ performCableGetAssertion }, { createDefaultModalWindow }] = await Promise.all([
    import('./phone/cableCeremony.ts'),
    import('./sheet/qrSheet.ts'),
  ]);
  return performCableGetAssertion(request, origin, {
    interruption,
    scannerBinaryPath: scannerPath(),
    ...(!HEADLESS && {
      createModalWindow: (rpId, qrSvg, end) => {
        // Notes the user's closing before ending the sign-in, so it is already recorded when the
        // page can learn of the end and ask again.
        const close = () => {
          onUserClosed?.();
          end();
        };
        return createDefaultModalWindow(rpId, qrSvg, parentWindow, close, webviewOffsetInParent);
      },
    }),
  });
};
