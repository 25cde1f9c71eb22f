import { systemPreferences } from 'electron';
import { isRemoteContents, remoteBackendOf } from '../backends.ts';
import { openExternalSafely } from '../externalLinks.ts';
import { interruptionLimitPerPage } from '../interruptions.ts';
import type { Handlers, SenderEvent } from './channelHandlers.ts';
import { isLocalHubTopFrame, isMainFrame, windowForSender } from './senders.ts';

/** Addresses of the system's privacy settings for the microphone. */
const SETTINGS_URLS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  win32: 'ms-settings:privacy-microphone',
};

const mayOpenSettings = interruptionLimitPerPage();

/** The answer to the system's question that shows now. All pages that ask meanwhile share it. */
let pendingMicAccessRequest: Promise<string> | undefined;

/** Handlers by which Hub pages check and request the system's permission to use the microphone. */
export const microphoneHandlers: Handlers = {
  'mic:get-access-status': (event) =>
    isMicCaller('mic:get-access-status', event) ? readOsMicAccessStatus() : 'unknown',
  'mic:request-access': (event) => (isLocalHubTopFrame(event) ? requestMicAccess() : 'unknown'),
  'mic:open-system-preferences': async (event) => {
    const channel = 'mic:open-system-preferences';
    if (!isMicCaller(channel, event)) return;
    if (isRemoteContents(event.sender) && !windowForSender(event.sender)?.isFocused()) {
      throw new Error(`${channel} is only available while the window is focused`);
    }
    const url = SETTINGS_URLS[process.platform];
    if (url && mayOpenSettings(event.sender)) await openExternalSafely(url, 'confirmed');
  },
};

function isMicCaller(channel: string, event: SenderEvent): boolean {
  if (!isRemoteContents(event.sender)) return isLocalHubTopFrame(event);
  if (!remoteBackendOf(event.sender)) {
    throw new Error(`${channel} is not available in SSH windows`);
  }
  return isMainFrame(event);
}

function readOsMicAccessStatus(): string {
  if (process.platform !== 'darwin' && process.platform !== 'win32') return 'unknown';
  try {
    return systemPreferences.getMediaAccessStatus('microphone');
  } catch {
    return 'unknown';
  }
}

/** Has macOS ask the user for permission. It asks only once: later calls get the user's answer. */
async function requestMicAccess(): Promise<string> {
  const status = readOsMicAccessStatus();
  if (process.platform !== 'darwin' || status !== 'not-determined') return status;
  pendingMicAccessRequest ??= askForMicrophone().finally(() => {
    pendingMicAccessRequest = undefined;
  });
  return pendingMicAccessRequest;
}

async function askForMicrophone(): Promise<string> {
  try {
    if (await systemPreferences.askForMediaAccess('microphone')) return 'granted';
  } catch {
    return 'unknown';
  }
  const status = readOsMicAccessStatus();
  return status === 'not-determined' ? 'denied' : status;
}
