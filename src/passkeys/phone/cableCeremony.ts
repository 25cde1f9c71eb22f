import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { endWithApplication } from '../../util/childProcesses.ts';
import type { CableAssertionRequest, CableAssertionResult } from '../assertionTypes.ts';
import { renderQrSvg } from '../qrCode/qrSvg.ts';
import { isCableBleScannerAvailable, readAdvert } from './bleScanner.ts';
import { CableKeyPurpose, deriveCableKey } from './cableKeys.ts';
import { askThroughTunnel, type PhoneTunnel } from './phoneConversation.ts';
import { prepareAssertion } from './prepareAssertion.ts';
import { generateCableQrSession } from './qrSession.ts';
import type { connectCableWebSocket } from './tunnelSocket.ts';
import { buildCableTunnelConnectUrl } from './tunnelUrl.ts';

const DEFAULT_TIMEOUT_MS = 120_000;
const MIN_TIMEOUT_MS = 15_000;
const MAX_TIMEOUT_MS = 180_000;

/** The sheet that shows the QR code and the progress of the sign-in. */
export interface CableQrSheet {
  updateStatus(text: string): void;
  /** Closes the sheet without calling `onUserClosed`. */
  close(): void;
}

export interface CableCeremonyDeps {
  /** Cancels the sign-in when aborted, even before it begins. */
  interruption: AbortController;
  scannerBinaryPath: string;
  /** Absent in headless runs, which show no QR code. */
  createModalWindow?: (rpId: string, qrSvg: string, onUserClosed: () => void) => CableQrSheet;
  spawnBleScanner?: (path: string) => ChildProcessWithoutNullStreams;
  connectWebSocket?: typeof connectCableWebSocket;
}

/**
 * Signs a page in with a passkey on the user's phone: shows a QR code, waits for the Bluetooth advert of the
 * phone that has scanned it, and asks that phone through the tunnel server that the advert names.
 */
export async function performCableGetAssertion(
  request: CableAssertionRequest,
  origin: string,
  deps: CableCeremonyDeps,
): Promise<CableAssertionResult> {
  const { interruption, scannerBinaryPath, createModalWindow } = deps;
  const { spawnBleScanner, connectWebSocket } = deps;
  const { signal } = interruption;
  signal.throwIfAborted();
  const assertion = prepareAssertion(request, origin);
  const session = generateCableQrSession();
  const qrSvg = renderQrSvg(session.qrUri);
  if (!spawnBleScanner && !isCableBleScannerAvailable(scannerBinaryPath)) {
    throw new Error('[NotAllowedError] Prebuilt macOS BLE scanner helper is unavailable');
  }

  const interrupt = (message: string) => interruption.abort(new Error(message));
  const open: {
    sheet?: CableQrSheet;
    scanner?: ChildProcess;
    tunnel?: PhoneTunnel;
  } = {};

  const signIn = async () => {
    const scanner = (spawnBleScanner ?? spawn)(scannerBinaryPath);
    open.scanner = scanner;
    // The scanner may ignore SIGTERM.
    endWithApplication(scanner, 'SIGKILL');
    const eid = await readAdvert(scanner, session.eidKey);
    signal.throwIfAborted();
    scanner.kill();
    open.sheet?.updateStatus('Connecting to your device…');
    const question = {
      psk: deriveCableKey(session.qrSecret, eid.decryptedEid, CableKeyPurpose.PSK, 32),
      identityPrivateKey: session.identityPrivateKey,
      command: assertion.command,
      readAnswer: assertion.readAnswer,
      onAsked: () => open.sheet?.updateStatus('Verify on your device to continue…'),
    };
    const url = buildCableTunnelConnectUrl(eid, session.tunnelId);
    open.tunnel = askThroughTunnel(url, question, connectWebSocket);
    return open.tunnel.answer;
  };

  const timer = setTimeout(
    () => interrupt('[NotAllowedError] Passkey sign-in timed out'),
    timeoutOf(request),
  );
  try {
    open.sheet = createModalWindow?.(assertion.rpId, qrSvg, () =>
      interrupt('[NotAllowedError] Passkey sign-in cancelled by user'),
    );
    signal.throwIfAborted();
    return await Promise.race([rejectOnAbort(signal), signIn()]);
  } finally {
    clearTimeout(timer);
    tidy(() => open.scanner?.kill());
    tidy(() => open.tunnel?.close());
    tidy(() => open.sheet?.close());
  }
}

/**
 * Runs a clean-up step. If it fails, the phone's answer must still reach the page, and the other steps must
 * run.
 */
function tidy(step: () => unknown): void {
  try {
    step();
  } catch (error) {
    console.error('Failed to tidy up after a passkey sign-in:', error);
  }
}

function timeoutOf({ timeoutMs }: CableAssertionRequest): number {
  const wanted =
    typeof timeoutMs === 'number' && !Number.isNaN(timeoutMs) ? timeoutMs : DEFAULT_TIMEOUT_MS;
  return Math.min(Math.max(wanted, MIN_TIMEOUT_MS), MAX_TIMEOUT_MS);
}

function rejectOnAbort(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason));
  });
}
