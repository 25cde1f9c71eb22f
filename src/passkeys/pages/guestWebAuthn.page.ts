/**
 * Preload script of all frames of guests. Gives the page of the main frame WebAuthn functions that reach the
 * user's phone, and passes their requests to the main process.
 */
import { ipcRenderer, webFrame } from 'electron';
import { atMostIn } from '../../util/rateLimits.ts';
import {
  CABLE_AVAILABLE_CHANNEL,
  CABLE_CANCEL_ASSERTION_CHANNEL,
  CABLE_GET_ASSERTION_CHANNEL,
  MAX_ASSERTION_REQUEST_CHARS,
} from '../assertionTypes.ts';
import {
  buildWebviewWebAuthnMainWorldScript,
  type PortReply,
  type PortRequest,
} from './pageWebAuthn.page.ts';
import { randomText } from './randomText.ts';

/** Not for pages with an opener: they are no tabs, and the opener may have changed them before this runs. */
const isCableSupported = process.platform === 'darwin' && !opener && isAllowed();

/** The main process logs each request that it refuses, and a page can ask without end. */
const MAX_REQUESTS_PER_MINUTE = 20;
const mayRequest = atMostIn(60_000, MAX_REQUESTS_PER_MINUTE);

/** Whether this computer can reach phones. Asked once for each document. */
let availability: Promise<boolean> | undefined;

installWebviewWebAuthnBridge();

/**
 * Whether the site's permissions policy allows passkeys. A site can forbid them to keep injected scripts from
 * asking.
 */
function isAllowed(): boolean {
  const { featurePolicy } = document as {
    featurePolicy?: { allowsFeature(name: string): boolean };
  };
  return featurePolicy?.allowsFeature('publickey-credentials-get') ?? true;
}

function installWebviewWebAuthnBridge(): void {
  const flags = globalThis as { hasWebAuthnBridge?: true };
  if (window !== top || flags.hasWebAuthnBridge) return;
  flags.hasWebAuthnBridge = true;
  const token = isCableSupported ? `__vmr_wa_${randomText()}` : '';
  if (token) addEventListener(token, (event) => handOverPort(event), { capture: true, once: true });
  // If that fails, the page keeps Chromium's functions.
  webFrame.executeJavaScript(buildWebviewWebAuthnMainWorldScript(token)).catch(() => {});
}

/**
 * Answers synchronously. Later a page that rewrites its document would lose the listener, and could see the
 * message.
 */
function handOverPort(event: Event): void {
  event.stopImmediatePropagation();
  const { port1, port2 } = new MessageChannel();
  attachIsolatedWebAuthnBridgePort(port1);
  const message = { data: event.type, source: window, ports: [port2] };
  dispatchEvent(new MessageEvent('message', message));
}

function attachIsolatedWebAuthnBridgePort(port: MessagePort): void {
  port.onmessage = async ({ data }: MessageEvent<PortRequest & { id: number }>) => {
    const { id } = data;
    try {
      port.postMessage({ id, ok: true, result: await answerTo(data) } satisfies PortReply);
    } catch (error) {
      port.postMessage({ id, ok: false, ...describeToPage(error as Error) } satisfies PortReply);
    }
  };
}

async function answerTo(asked: PortRequest): Promise<unknown> {
  switch (asked.type) {
    case 'check-cable-available':
      availability ??= ipcRenderer.invoke(CABLE_AVAILABLE_CHANNEL).catch(() => false);
      return availability;
    case 'get-cable-assertion': {
      const { request } = asked;
      // Checked here, since the main process would have to receive the whole request to refuse it.
      const { length } = JSON.stringify(request);
      if (length > MAX_ASSERTION_REQUEST_CHARS) throw new TypeError('The request is too long.');
      if (!mayRequest()) throw new Error('Too many passkey requests');
      return ipcRenderer.invoke(CABLE_GET_ASSERTION_CHANNEL, request);
    }
    case 'cancel-cable-assertion':
      await ipcRenderer.invoke(CABLE_CANCEL_ASSERTION_CHANNEL, asked.requestId).catch(() => {});
      return null;
  }
}

/** The error that the page gets. It only contains details about the page's own mistakes. */
function describeToPage({ name, message }: Error): { errorName: string; errorMessage: string } {
  // Electron puts the channel's name before the message.
  const text = message.replace(/^Error invoking remote method '[^']*': (Error: )?/, '');
  if (name === 'TypeError' || /\[TypeError]/i.test(text)) {
    return { errorName: 'TypeError', errorMessage: text };
  }
  if (name === 'SecurityError' || /\[SecurityError]|Invalid WebAuthn rpId/i.test(text)) {
    return { errorName: 'SecurityError', errorMessage: text || 'The operation is insecure.' };
  }
  if (name === 'AbortError' || text.includes('[AbortError]')) {
    return { errorName: 'AbortError', errorMessage: 'The operation was aborted.' };
  }
  const errorMessage = 'The operation either timed out or was not allowed.';
  return { errorName: 'NotAllowedError', errorMessage };
}
