/*
 * Describes, as types without any code that runs, the parts that requests about guests can be
 * passed to. They take a guest as its `WebContents` or as its numeric id, and several methods also
 * take the sender or owner beside it. Some methods answer at once, often with a boolean, and
 * others with a promise whose value is unknown to the caller.
 */
import type { IpcMainEvent, WebContents, WebFrameMain } from 'electron';
import type { DeviceChoice, DialogDecision, DialogPolicy, FileChooserPolicy } from './records.ts';

/**
 * A caller can pass the resolved value on, but must narrow it before reading its fields.
 */
type Answer = Promise<unknown>;

/**
 * The built-in browser's parts that answer the Hub page about its guests. The channels of a part
 * exist only when the part does. What stands as unknown here is checked by the part itself.
 */
export interface GuestControllers {
  wcvBrowserRegistry?: {
    isRegisteredWcv(guestId: number): boolean;
    isOwnedBySender(guestId: number, senderId: number): boolean;
    /**
     * Takes all guests in one call. The map need not have an entry for each id, so a reader has to
     * handle undefined.
     */
    computeGuestMemoryBytes(guests: GuestProcess[]): ReadonlyMap<number, number>;
  };
  downloads?: {
    /**
     * Accepts undefined, so the result of a lookup by id can be passed without a check first.
     */
    isOwnedBrowserGuestWebContents(guest: WebContents | undefined, senderId: number): boolean;
    setGuestDownloadDirectory(guest: WebContents, folder: string | null): string | null;
    setGuestAgentControlled(guest: WebContents, active: boolean): boolean;
    openTrackedWebviewDownload(ownerId: number, downloadId: string): Promise<boolean>;
    showTrackedWebviewDownloadInFolder(ownerId: number, downloadId: string): boolean;
    cancelTrackedWebviewDownload(ownerId: number, downloadId: string): boolean;
    resolveTrackedWebviewDownload(ownerId: number, downloadId: string, approve: boolean): boolean;
  };
  guestDialogController?: {
    setPolicy(guest: WebContents, owner: WebContents, policy: DialogPolicy): Answer;
    handleDialog(guest: WebContents, decision: DialogDecision): Answer;
  };
  guestPromptController?: {
    setHostSubscribed(page: WebContents, subscribed: boolean): void;
    /**
     * Returns nothing, because a synchronous IPC message is answered through `event.returnValue`.
     * The sending page is blocked until then.
     */
    handleSyncPrompt(event: IpcMainEvent, request: unknown): void;
    respondPrompt(pageId: number, promptId: unknown, value: string | null): boolean;
  };
  deviceChooserController?: {
    setHostSubscribed(page: WebContents, subscribed: boolean): void;
    respond(page: WebContents, requestId: string, choice: DeviceChoice): boolean;
  };
  guestFileChooserController?: {
    setPolicy(guest: WebContents, owner: WebContents, policy: FileChooserPolicy): Answer;
    handleFileChooser(guest: WebContents, decision: object): Answer;
    setInputFiles(guest: WebContents, request: object): Answer;
    resolveGuestUploadFiles(request: object | undefined): unknown;
  };
  guestFrameBridge?: {
    listFrames(guest: WebContents, options: unknown): Answer;
    executeInFrameIsolatedWorld(
      guest: WebContents,
      frameId: unknown,
      code: unknown,
      expectedOrigin: unknown,
      options: unknown,
    ): Answer;
  };
  /**
   * A bare function, unlike the other parts, so the property itself is what gets called.
   */
  executeScriptInIsolatedWorldWhenReady?: (
    guest: WebContents,
    worldId: number,
    scripts: { code: string }[],
    userGesture: boolean,
  ) => Answer;
  guestNetworkController?: {
    getRequests(guestId: number): unknown;
    clearRequests(guestId: number): boolean;
  };
  guestWebMcpController?: {
    setEnabled(enabled: boolean): void;
    isEnabled(): boolean;
    listTools(guest: WebContents, origin: unknown): Answer;
    callTool(guest: WebContents, sender: WebContents, origin: unknown, call: unknown): Answer;
    cancelToolCall(guestId: number, callId: unknown, senderId: number): boolean;
  };
  scriptJail?: {
    /**
     * The frame can be null because Electron gives no `senderFrame` once that frame has navigated
     * or been destroyed.
     */
    runScriptInJail(sender: WebContents, run: unknown, frame: WebFrameMain | null): Answer;
    abortScriptInJail(sender: WebContents, jailId: unknown, frame: WebFrameMain | null): boolean;
    warmScriptJail(sender: WebContents, frame: WebFrameMain | null): Promise<boolean>;
  };
}

export interface GuestProcess {
  webContentsId: number;
  pid?: number;
}
