/*
 * Answers the Hub page's calls on downloads through two tables of handlers: one acts on its guests
 * and their tracked downloads, the other finds the system's folder or lets the user pick one.
 * Arguments arrive untyped, so handlers check them and the calling frame before they pass anything
 * on. Calls on a tracked download carry the sender's id as the owner's id beside the download's
 * own. Some channels refuse by throwing and others by answering false or null, so a changed
 * refusal changes what the caller sees.
 */
import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { app, dialog, type OpenDialogOptions } from 'electron';
import type { Handler, Handlers, SenderEvent } from '../../windows/ipc/channelHandlers.ts';
import { windowForSender } from '../../windows/ipc/senders.ts';
import { isValidWebContentsId } from '../agentControl.ts';
import { configuredWebviewOf } from '../configuredGuests.ts';
import { setGuestAgentControlled, setGuestDownloadDirectory } from '../downloads/agentMarks.ts';
import {
  cancelTrackedWebviewDownload,
  openTrackedWebviewDownload,
  resolveTrackedWebviewDownload,
  showTrackedWebviewDownloadInFolder,
} from '../downloads/trackedDownloads.ts';
import { findOwnedGuest, isTopLevel, notOwned, requireGuestId } from './guests.ts';

/** Calls about the downloads of the Hub page's own guests. */
export const downloadHandlers: Handlers = {
  'webview:set-download-dir': (event, id, folder) => {
    requireGuestId(id);
    if (folder !== null && typeof folder !== 'string') {
      throw new Error('downloadDir must be a string or null');
    }
    if (!isTopLevel(event)) {
      const channel = 'webview:set-download-dir';
      throw new Error(`Unauthorized ${channel} sender: subframe cannot configure downloads`);
    }
    const guest = findOwnedGuest(event.sender, id);
    if (!guest) throw notOwned(id);
    return setGuestDownloadDirectory(guest, folder);
  },
  'webview:set-agent-controlled': (event, id, active) => {
    // A bad argument, a subframe or a guest of another page gives false here, where the channel
    // above throws for the same reasons.
    if (!isValidWebContentsId(id) || typeof active !== 'boolean' || !isTopLevel(event))
      return false;
    const guest = findOwnedGuest(event.sender, id);
    return guest !== undefined && setGuestAgentControlled(guest, active);
  },
  'webview:open-download': ofDownload('webview:open-download', openTrackedWebviewDownload),
  'webview:show-download-in-folder': ofDownload(
    'webview:show-download-in-folder',
    showTrackedWebviewDownloadInFolder,
  ),
  'webview:cancel-download': ofDownload('webview:cancel-download', cancelTrackedWebviewDownload),
  'webview:resolve-download': (event, id, approve) => {
    if (!isTopLevel(event) || typeof id !== 'string' || typeof approve !== 'boolean') return false;
    return resolveTrackedWebviewDownload(event.sender.id, id, approve);
  },
};

/**
 * Builds a handler that throws for a subframe or an id that isn't text, then returns whatever
 * `act` answers.
 */
function ofDownload(
  channel: string,
  act: (ownerId: number, downloadId: string) => unknown,
): Handler {
  return (event, id) => {
    requireTopLevel(event, channel);
    if (typeof id !== 'string') throw new Error('downloadId must be a string');
    return act(event.sender.id, id);
  };
}

/** Calls about the folder for the user's own downloads in the built-in browser. */
export const downloadFolderHandlers: Handlers = {
  'dialog:get-default-download-dir': (event) => {
    const { sender } = event;
    // A configured guest is refused even when its own top frame calls, since that frame would pass
    // the second test.
    if (configuredWebviewOf(sender) || !isTopLevel(event)) {
      throw new Error('Unauthorized dialog:get-default-download-dir sender');
    }
    return systemDownloadFolder() ?? null;
  },

  'dialog:select-download-dir': async (event, suggested) => {
    requireTopLevel(event, 'dialog:select-download-dir');
    // A suggestion that is blank or not text falls back to the system's folder. With neither, the
    // dialog gets no `defaultPath` at all.
    const defaultPath = usableText(suggested) ?? systemDownloadFolder();
    const options: OpenDialogOptions = {
      title: 'Select Download Folder',
      properties: ['openDirectory', 'createDirectory'],
      ...(defaultPath && { defaultPath }),
    };
    const parent = windowForSender(event.sender);
    const { canceled, filePaths } = parent
      ? await dialog.showOpenDialog(parent, options)
      : await dialog.showOpenDialog(options);
    const [chosen] = filePaths;
    // An empty selection leaves `chosen` undefined, which gives null just as cancelling does.
    return !canceled && chosen && isFolder(chosen) ? chosen : null;
  },
};

function requireTopLevel(event: SenderEvent, channel: string): void {
  if (isTopLevel(event)) return;
  throw new Error(`Unauthorized ${channel} sender: subframe cannot invoke ${channel}`);
}

function systemDownloadFolder(): string | undefined {
  try {
    return usableText(app.getPath('downloads'));
  } catch {
    return undefined;
  }
}

/**
 * Trims the text, so " /elsewhere " becomes "/elsewhere". Blank text and text with a NUL character
 * count as absent.
 */
function usableText(value: unknown): string | undefined {
  const text = typeof value === 'string' ? value.trim() : '';
  return text && !text.includes('\0') ? text : undefined;
}

function isFolder(path: string): boolean {
  if (!isAbsolute(path) || path.includes('\0')) return false;
  // A missing entry makes `statSync` return undefined instead of throwing, and so gives false.
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
