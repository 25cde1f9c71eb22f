/*
 * Builds the table of handlers through which the Hub page controls the guests of its built-in
 * browser. Channels about one guest are rows in `guestRows`, and a shared wrapper checks the id,
 * the arguments, the owner and the frame before a row runs. The other channels are plain handlers
 * that do their own checks. Handlers turn the page's untyped values into known shapes where a
 * controller needs that, then return the controller's answer. The subscriptions and page-tool
 * settings made here live in the controllers, not in this module.
 */
import type { WebContents } from 'electron';
import type { Handler, Handlers, SenderEvent } from '../../windows/ipc/channelHandlers.ts';
import { isLocalHubTopFrame, isMainFrame } from '../../windows/ipc/senders.ts';
import { isValidWebContentsId } from '../agentControl.ts';
import { deviceChooserController } from '../devices/deviceChooser.ts';
import { guestDialogController } from '../dialogs/guestDialogController.ts';
import { guestFileChooserController } from '../files/guestFileChooserController.ts';
import { guestFrameBridge } from '../frames/guestFrameBridge.ts';
import { scriptJail } from '../jail/scriptJail.ts';
import { guestNetworkController } from '../network/guestNetworkController.ts';
import { guestWebMcpController } from '../pageTools/guestWebMcpController.ts';
import { guestPromptController } from '../prompts/guestPromptController.ts';
import { executeScriptInIsolatedWorldWhenReady } from '../scripts/isolatedWorlds.ts';
import { downloadFolderHandlers, downloadHandlers } from './downloads.ts';
import { findOwnedGuest, isTopLevel, requireGuestId, resolveOwnedGuest } from './guests.ts';
import {
  deviceChoiceOf,
  dialogDecisionOf,
  dialogPolicyOf,
  fileChooserPolicyOf,
  withUploadsRoot,
} from './records.ts';
import { securityHandlers } from './security.ts';

/** Isolated worlds that the Hub page may use. Lower ids belong to guests' preload scripts, and huge ones crash a page. */
const MIN_ISOLATED_WORLD_ID = 1_000;
const MAX_ISOLATED_WORLD_ID = 100_000;
/**
 * Caps the lookups that one memory query can cause. It counts distinct valid ids, not found
 * guests.
 */
const MAX_QUERIED_GUESTS = 64;

/** Measures the memory of guests, as the registry of tabs does to evict them. */
export interface GuestMemory {
  computeGuestMemoryBytes(guests: GuestProcess[]): ReadonlyMap<number, number>;
}

export interface GuestProcess {
  webContentsId: number;
  /** 0 after a crash. */
  pid?: number;
}

/** A channel whose first argument is the id of one of the Hub page's guests. */
interface GuestRow {
  /** Whether frames within the Hub page may call it, too. */
  fromAnyFrame?: boolean;
  /** Throws if the other arguments are invalid. Runs before the guest is looked up. */
  check?(...args: unknown[]): void;
  /**
   * Its result is the answer to the call. The arguments stay untyped, so a row has to convert them
   * or have `check` prove their types.
   */
  run(guest: WebContents, sender: WebContents, ...args: unknown[]): unknown;
}

/**
 * Answers the Hub page's calls about the guests of its built-in browser. SSH windows have no guests, and can't use
 * these channels.
 */
export function guestHandlers(memory: GuestMemory): Handlers {
  const ofGuest = ([channel, row]: [string, GuestRow]): [string, Handler] => [
    channel,
    (event, id, ...args) => {
      // The order decides which error a bad call gets: the id's form, the other arguments, the
      // guest's existence and owner, then the frame. A subframe that names another page's guest
      // thus hears about the owner, not the frame.
      requireGuestId(id);
      row.check?.(...args);
      const guest = resolveOwnedGuest(event.sender, id);
      if (!row.fromAnyFrame) requireMainFrame(event, channel);
      return row.run(guest, event.sender, ...args);
    },
  ];
  // In a spread, a later table replaces an earlier entry with the same channel, so channel names
  // must differ between these tables.
  return {
    ...Object.fromEntries(Object.entries(guestRows).map(ofGuest)),
    ...downloadFolderHandlers,
    ...downloadHandlers,
    ...securityHandlers,
    ...memoryHandlers(memory),
    ...promptHandlers,
    ...deviceHandlers,
    ...pageHandlers,
  };
}

const guestRows: Record<string, GuestRow> = {
  'webview:set-dialog-policy': {
    fromAnyFrame: true,
    run: (guest, sender, policy) =>
      guestDialogController.setPolicy(guest, sender, dialogPolicyOf(policy)),
  },
  'webview:handle-javascript-dialog': {
    fromAnyFrame: true,
    run: (guest, _sender, decision) =>
      guestDialogController.handleDialog(guest, dialogDecisionOf(decision)),
  },
  'webview:set-file-chooser-policy': {
    run: (guest, sender, policy) =>
      guestFileChooserController.setPolicy(guest, sender, fileChooserPolicyOf(policy)),
  },
  'webview:handle-file-chooser': {
    // A null or missing decision becomes one with an empty `chooserId`, so the controller gets a
    // record in any case. `withUploadsRoot` writes its folder last and so overrides an
    // `allowedUploadsDir` that the page sent.
    run: (guest, _sender, decision) =>
      guestFileChooserController.handleFileChooser(
        guest,
        withUploadsRoot(decision ?? { chooserId: '' }, 'allowedUploadsDir'),
      ),
  },
  'webview:set-input-files': {
    run: (guest, _sender, request) =>
      guestFileChooserController.setInputFiles(
        guest,
        withUploadsRoot(request, 'allowedUploadsDir'),
      ),
  },
  'webview:list-frames': {
    run: (guest, _sender, options) => guestFrameBridge.listFrames(guest, options),
  },
  'webview:execute-js-frame-isolated-world': {
    run: (guest, _sender, frameId, code, origin, options) =>
      guestFrameBridge.executeInFrameIsolatedWorld(guest, frameId, code, origin, options),
  },
  'webview:execute-js-isolated-world': {
    check: requireScript,
    // The casts hold because `requireScript` has already thrown for anything but an integer in
    // range and a string.
    run: (guest, _sender, worldId, code) =>
      executeScriptInIsolatedWorldWhenReady(
        guest,
        worldId as number,
        [{ code: code as string }],
        false,
      ),
  },
  'webview:get-network-requests': { run: (guest) => guestNetworkController.getRequests(guest.id) },
  'webview:clear-network-requests': {
    run: (guest) => guestNetworkController.clearRequests(guest.id),
  },
  'webview:webmcp-list-tools': {
    run: (guest, _sender, origin) => guestWebMcpController.listTools(guest, origin),
  },
  'webview:webmcp-call-tool': {
    run: (guest, sender, origin, call) =>
      guestWebMcpController.callTool(guest, sender, origin, call),
  },
  'webview:webmcp-cancel-tool-call': {
    // Passes the ids of both guest and sender, so a call is named together with the page that asks
    // to cancel it.
    run: (guest, sender, callId) =>
      guestWebMcpController.cancelToolCall(guest.id, callId, sender.id),
  },
};

/**
 * Stricter than `isTopLevel`: a sender whose frame is gone is refused here too. The WebMCP
 * channels share one subject in the message, while others are named in full.
 */
function requireMainFrame(event: SenderEvent, channel: string): void {
  if (isMainFrame(event)) return;
  const subject = channel.startsWith('webview:webmcp-') ? 'WebMCP IPC' : channel;
  throw new Error(`${subject} must be called from the main frame`);
}

function requireScript(worldId: unknown, code: unknown): void {
  // Anything but an integer becomes 0, which is below the range, so one comparison refuses 1000.5
  // and the text "1000" along with 999. The message still shows the value as sent.
  const id = Number.isInteger(worldId) ? (worldId as number) : 0;
  // Both ends are allowed: 1000 and 100000 pass, 999 and 100001 don't.
  if (id < MIN_ISOLATED_WORLD_ID || id > MAX_ISOLATED_WORLD_ID) {
    const range = `[${MIN_ISOLATED_WORLD_ID}, ${MAX_ISOLATED_WORLD_ID}]`;
    throw new Error(`Invalid isolated worldId: ${worldId} (must be in ${range})`);
  }
  if (typeof code !== 'string') throw new Error('code must be a string');
}

function memoryHandlers(memory: GuestMemory): Handlers {
  return {
    'webview:get-memory-usage': (event, ids) => {
      if (!isTopLevel(event) || !Array.isArray(ids)) return {};
      // Ids of destroyed or foreign guests count as well, since each has to be looked up.
      const asked = new Set<number>();
      for (const id of ids) {
        // Stops before a 65th distinct id is added. Duplicates don't use up the limit, and neither
        // do invalid ids, which are skipped.
        if (asked.size === MAX_QUERIED_GUESTS) break;
        if (isValidWebContentsId(id)) asked.add(id);
      }
      // Ids that aren't the page's own drop out without an error, so one closed tab doesn't spoil
      // the answer for the rest.
      const guests = [...asked]
        .map((id) => findOwnedGuest(event.sender, id))
        .filter((guest) => guest !== undefined)
        .map((guest) => ({ webContentsId: guest.id, pid: guest.getOSProcessId() }));
      if (guests.length === 0) return {};
      // The map becomes a plain object, so its numeric ids turn into text keys.
      return Object.fromEntries(memory.computeGuestMemoryBytes(guests));
    },
  };
}

const promptHandlers: Handlers = {
  // Sent by the guest's own frames, which wait for the reply.
  'webview:human-prompt-sync': (event, request) =>
    guestPromptController.handleSyncPrompt(event, request),
  'webview:prompt-subscriber-state': (event, subscribed) => {
    // A subframe's message is ignored without an error, so it can't change the page's
    // subscription.
    if (isTopLevel(event))
      guestPromptController.setHostSubscribed(event.sender, Boolean(subscribed));
  },
  'webview:prompt-response': (event, promptId, value) => {
    if (!isTopLevel(event)) {
      throw new Error('webview:prompt-response must be called from the main frame');
    }
    // A value that isn't text is passed on as null, which keeps it distinct from an empty answer.
    const text = typeof value === 'string' ? value : null;
    return guestPromptController.respondPrompt(event.sender.id, promptId, text);
  },
};

const deviceHandlers: Handlers = {
  'webview:device-chooser-subscriber-state': (event, subscribed) => {
    // Needs more than a top-level frame: a Hub window has to be showing the document. Other
    // senders are ignored here, but get an error from the response channel below.
    if (isLocalHubTopFrame(event))
      deviceChooserController.setHostSubscribed(event.sender, Boolean(subscribed));
  },
  'webview:device-chooser-response': (event, requestId, resolution) => {
    if (!isLocalHubTopFrame(event)) {
      throw new Error('Unauthorized webview:device-chooser-response sender');
    }
    // A malformed choice, such as "select" without a device id, or an empty request id gives
    // false. A wrong sender has already thrown by then.
    const choice = deviceChoiceOf(resolution);
    if (typeof requestId !== 'string' || !requestId || !choice) return false;
    return deviceChooserController.respond(event.sender, requestId, choice);
  },
};

/** Calls that concern no single guest. */
const pageHandlers: Handlers = {
  'webview:resolve-upload-files': (event, request) => {
    requireMainFrame(event, 'webview:resolve-upload-files');
    // A missing request stays undefined instead of becoming a record that holds nothing but an
    // empty root.
    return guestFileChooserController.resolveGuestUploadFiles(
      request ? withUploadsRoot(request, 'uploadsRoot') : undefined,
    );
  },
  'webview:webmcp-set-enabled': (event, enabled) => {
    // A wrong sender and a value that isn't boolean share one error. The setting isn't coerced, so
    // 1 is refused.
    if (!isLocalHubTopFrame(event) || typeof enabled !== 'boolean') {
      throw new Error('Invalid webview:webmcp-set-enabled call');
    }
    guestWebMcpController.setEnabled(enabled);
    // Answers with the state read back from the controller, not with the value that was sent.
    return guestWebMcpController.isEnabled();
  },
  // The jail itself checks who calls.
  'script-jail:run': ({ sender, senderFrame }, run) =>
    scriptJail.runScriptInJail(sender, run, senderFrame),
  'script-jail:abort': ({ sender, senderFrame }, jailId) =>
    scriptJail.abortScriptInJail(sender, jailId, senderFrame),
  'script-jail:warm': ({ sender, senderFrame }) => scriptJail.warmScriptJail(sender, senderFrame),
};
