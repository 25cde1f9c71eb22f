import { systemPreferences } from 'electron';
import { isRemoteContents, remoteBackendOf } from '../backends.ts';
import { openExternalSafely } from '../externalLinks.ts';
import { interruptionLimits } from '../interruptions.ts';
import type { Handlers, SenderEvent } from './registerHandlers.ts';
import { isLocalHubTopFrame, isMainFrame, windowForSender } from './senders.ts';

const SETTINGS_URLS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  win32: 'ms-settings:privacy-microphone',
};

const mayOpenSettings = interruptionLimits();

/** The system's question to the user, shared by all who wait for its answer. */
let pendingMicAccessRequest: Promise<string> | undefined;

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

/** Only macOS asks, and only once: later calls get the answer that the user gave. */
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
