import { actorIdsOf, isTrue, nothing, permissionsOf, previewOfferOf } from './replies.ts';

/**
 * The pages that may use a channel.
 * - `any`: all pages. The handler itself checks the sender.
 * - `local`: all but pages of SSH hosts.
 * - `hub`: the main frame of a local window's Hub page.
 * - `catcher`: the page that gets the pointer's events for the tabs of a three-layer window.
 * - `ssh`: pages of SSH hosts.
 */
export type Caller = 'any' | 'local' | 'hub' | 'catcher' | 'ssh';

/** Checks or converts a reply or event before the page gets it. */
type Convert = (value: unknown) => unknown;

export type Member =
  /** A function that sends at most `args` arguments and returns a promise of the reply. */
  | { kind: 'invoke'; channel: string; args: number; from: Caller; convert?: Convert }
  /** Like `invoke`, but the page gets neither the reply nor an error. */
  | { kind: 'command'; channel: string; args: number; from: Caller }
  /** A function that sends a message without a reply, and returns a resolved promise. */
  | { kind: 'one-way'; channel: string; args: number; from: Caller }
  /** A function that calls its callback for each event of the main process, and returns the function that ends that. */
  | { kind: 'push'; channel: string; convert?: Convert }
  /** Like `push`, but the page also tells the main process, on the channel `state`, whether it has any listener. */
  | { kind: 'counted'; channel: string; state: string; from: Caller }
  /** A member that `globals.ts` or `sshRemote.ts` implements. */
  | { kind: 'own' }
  | { kind: 'object'; members: Members };

export type Members = Readonly<Record<string, Member>>;

const invoke = (channel: string, args: number, from: Caller, convert?: Convert): Member => ({
  kind: 'invoke',
  channel,
  args,
  from,
  convert,
});
const command = (channel: string): Member => ({ kind: 'command', channel, args: 0, from: 'any' });
const push = (channel: string, convert?: Convert): Member => ({ kind: 'push', channel, convert });
const own: Member = { kind: 'own' };

/** Objects that every Hub page gets on its `window`. The page also sees their order and that of their members. */
export const commonGlobals = {
  nativeNotifications: {
    send: invoke('notification:send', 1, 'any'),
    openSystemPreferences: invoke('notification:open-system-preferences', 0, 'any'),
    onClicked: push('notification:clicked'),
  },
  nativeStorage: {
    getItems: invoke('storage:get-items', 0, 'any'),
    updateItems: invoke('storage:update-items', 1, 'any'),
    onChanged: push('storage:changed'),
  },
  agent: {
    updateActiveAgentCount: invoke('agent:update-active-count', 1, 'any'),
  },
  extensions: {
    sendAuthorities: invoke('extensions:send-authorities', 1, 'any'),
  },
} satisfies Record<string, Members>;

/** The built-in browser's tabs. Rectangles are in CSS pixels of the Hub page. */
const wcvBrowser = {
  isThreeLayerStack: own,
  acquire: invoke('wcv:acquire', 1, 'hub'),
  show: invoke('wcv:show', 3, 'hub'),
  hide: invoke('wcv:hide', 1, 'hub'),
  setBounds: { kind: 'one-way', channel: 'wcv:set-bounds-sync', args: 3, from: 'hub' },
  setThemeColor: invoke('wcv:set-theme-color', 1, 'hub'),
  setPinned: invoke('wcv:set-pinned', 2, 'hub'),
  setAgentControlling: invoke('wcv:set-agent-controlling', 2, 'hub'),
  setOverlayActive: invoke('wcv:set-overlay-active', 2, 'hub'),
  setPortalOverlayOpen: invoke('wcv:set-portal-overlay-open', 1, 'hub'),
  elevate: invoke('wcv:elevate', 3, 'hub'),
  setDragOver: invoke('wcv:set-drag-over', 2, 'hub'),
  demote: invoke('wcv:demote', 2, 'hub'),
  find: invoke('wcv:find', 4, 'hub'),
  stopFind: invoke('wcv:stop-find', 2, 'hub'),
  focusHub: invoke('wcv:focus-hub', 1, 'hub'),
  navigate: invoke('wcv:navigate', 2, 'hub'),
  control: invoke('wcv:control', 2, 'hub'),
  sendMouse: invoke('wcv:send-mouse', 3, 'hub'),
  sendKey: invoke('wcv:send-key', 2, 'hub'),
  insertText: invoke('wcv:insert-text', 2, 'hub'),
  setViewportSize: invoke('wcv:set-viewport-size', 2, 'hub'),
  capturePage: invoke('wcv:capture-page', 1, 'hub'),
  dispose: invoke('wcv:dispose', 1, 'hub'),
  onGuestEvent: push('wcv:guest-event'),
  onZOrderChanged: push('wcv:z-order-changed'),
  onShortcutForwarded: push('wcv:shortcut-forwarded'),
  onCursorChanged: push('wcv:cursor-changed'),
  pushCursorState: invoke('wcv:push-cursor-state', 2, 'hub'),
  onRemoteControlCommand: push('wcv:remote-control-command'),
  ackRemoteControlCommand: invoke('wcv:remote-control-command-ack', 1, 'hub'),
  reclaimRemoteControl: invoke('wcv:reclaim-remote-control', 2, 'hub'),
} satisfies Members;

/** The page's own window and system functions, then the built-in browser's guests, which are named by contents id. */
const electronNative = {
  getZoomLevel: own,
  getPathForFile: own,
  setTitleBarOverlay: invoke('window:set-title-bar-overlay', 1, 'any'),
  minimize: invoke('window:minimize', 0, 'any'),
  maximize: invoke('window:maximize', 0, 'any'),
  unmaximize: invoke('window:unmaximize', 0, 'any'),
  isMaximized: invoke('window:is-maximized', 0, 'any'),
  customWindowControls: own,
  onMaximizedChange: push('window:maximized-changed', isTrue),
  close: invoke('window:close', 0, 'any'),
  toggleDevTools: invoke('window:toggle-devtools', 0, 'any'),
  zoomIn: command('window:zoom-in'),
  zoomOut: command('window:zoom-out'),
  resetZoom: command('window:reset-zoom'),
  openExternal: invoke('shell:open-external', 1, 'any'),
  revealInFilePicker: invoke('shell:reveal-in-file-picker', 1, 'local'),
  getDefaultDownloadDirectory: invoke('dialog:get-default-download-dir', 0, 'local'),
  showContextMenu: invoke('window:show-context-menu', 1, 'any'),
  closeContextMenu: invoke('window:close-context-menu', 0, 'any'),
  selectDownloadDirectory: invoke('dialog:select-download-dir', 1, 'local'),

  onWebviewDeviceChooserEvent: {
    kind: 'counted',
    channel: 'webview:device-chooser-event',
    state: 'webview:device-chooser-subscriber-state',
    from: 'local',
  },
  respondWebviewDeviceChooser: invoke('webview:device-chooser-response', 2, 'local'),
  getWebviewMemoryUsage: invoke('webview:get-memory-usage', 1, 'local'),
  executeJavaScriptInIsolatedWorld: invoke('webview:execute-js-isolated-world', 3, 'local'),
  scriptJailProtocol: own,
  listWebviewFrames: invoke('webview:list-frames', 2, 'local'),
  executeJavaScriptInFrameIsolatedWorld: invoke(
    'webview:execute-js-frame-isolated-world',
    5,
    'local',
  ),
  runScriptInJail: invoke('script-jail:run', 1, 'local'),
  abortScriptJail: invoke('script-jail:abort', 1, 'local'),
  warmScriptJail: invoke('script-jail:warm', 0, 'local'),
  subscribeWebviewSecurityState: own,
  allowWebviewCertificate: invoke('webview:allow-certificate', 2, 'any'),
  clearWebviewSiteData: invoke('webview:clear-site-data', 2, 'any'),
  onWebviewOpenNewTab: own,
  setWebviewDownloadDirectory: invoke('webview:set-download-dir', 2, 'local'),
  setWebviewAgentControlled: invoke('webview:set-agent-controlled', 2, 'local'),
  openWebviewDownload: invoke('webview:open-download', 1, 'local'),
  showWebviewDownloadInFolder: invoke('webview:show-download-in-folder', 1, 'local'),
  cancelWebviewDownload: invoke('webview:cancel-download', 1, 'local'),
  resolveWebviewDownload: invoke('webview:resolve-download', 2, 'local'),
  onWebviewFaviconUpdated: push('webview:favicon-updated'),
  onWebviewDownloadProgress: push('webview:download-progress'),
  setWebviewDialogPolicy: invoke('webview:set-dialog-policy', 2, 'local'),
  handleWebviewDialog: invoke('webview:handle-javascript-dialog', 2, 'local'),
  onWebviewDialogOpening: push('webview:javascript-dialog-opening'),
  getWebviewNetworkRequests: invoke('webview:get-network-requests', 1, 'local'),
  clearWebviewNetworkRequests: invoke('webview:clear-network-requests', 1, 'local'),
  onWebviewNetworkRequest: push('webview:network-request-updated'),
  onWebviewPromptRequest: {
    kind: 'counted',
    channel: 'webview:prompt-request',
    state: 'webview:prompt-subscriber-state',
    from: 'local',
  },
  respondWebviewPrompt: invoke('webview:prompt-response', 2, 'local'),
  setWebviewFileChooserPolicy: invoke('webview:set-file-chooser-policy', 2, 'local'),
  handleWebviewFileChooser: invoke('webview:handle-file-chooser', 2, 'local'),
  setWebviewInputFiles: invoke('webview:set-input-files', 2, 'local'),
  resolveWebviewUploadFiles: invoke('webview:resolve-upload-files', 1, 'local'),
  onWebviewFileChooserOpened: push('webview:file-chooser-opened'),
  setWebviewWebMcpEnabled: invoke('webview:webmcp-set-enabled', 1, 'local'),
  listWebviewWebMcpTools: invoke('webview:webmcp-list-tools', 2, 'local'),
  callWebviewWebMcpTool: invoke('webview:webmcp-call-tool', 3, 'local'),
  cancelWebviewWebMcpToolCall: invoke('webview:webmcp-cancel-tool-call', 2, 'local'),
  wcvBrowser: { kind: 'object', members: wcvBrowser },
} satisfies Members;

const desktopMic = {
  getAccessStatus: invoke('mic:get-access-status', 0, 'any'),
  requestAccess: invoke('mic:request-access', 0, 'local'),
  openSystemPreferences: invoke('mic:open-system-preferences', 0, 'any'),
} satisfies Members;

/** Further objects on the `window` of local Hub pages. */
export const localGlobals = {
  electronUpdater: {
    onStateChanged: push('updater:state-changed'),
    applyUpdate: invoke('updater:apply', 0, 'local'),
    quitAndInstall: invoke('updater:quit-and-install', 0, 'local'),
    checkForUpdates: invoke('updater:check-for-updates', 0, 'local'),
    getState: invoke('updater:get-state', 0, 'local'),
  },
  dialog: {
    showOpenDialog: invoke('dialog:open-workspace', 0, 'local'),
    showOpenMultipleFolderDialog: invoke('dialog:open-workspaces', 0, 'local'),
  },
  logs: {
    getElectronLogs: invoke('logs:get-app-log', 0, 'local'),
  },
  deepLink: {
    onDeepLink: push('deep-link'),
    getStoredDeepLink: invoke('deep-link:get-stored', 0, 'any'),
  },
  electronNative,
  ide: {
    isInstalled: invoke('ide:is-installed', 0, 'local'),
  },
  wsl: {
    getState: invoke('wsl:get-state', 0, 'local'),
    connect: invoke('wsl:connect', 1, 'local'),
  },
  desktopMic,
  sshRemote: {
    kind: own,
    getState: invoke('ssh:get-state', 0, 'any'),
    listHosts: own,
    chooseConfigFile: invoke('ssh:choose-config-file', 0, 'hub'),
    forgetRecentHost: own,
    connect: own,
  },
  vmrComputerPreview: {
    open: invoke('computer-preview:open', 0, 'hub', previewOfferOf),
    answer: invoke('computer-preview:answer', 2, 'hub'),
    renew: invoke('computer-preview:renew', 1, 'hub'),
    close: invoke('computer-preview:close', 1, 'hub'),
    getActive: invoke('computer-preview:get-active', 0, 'hub'),
    onActive: push('computer-preview:active', isTrue),
    getActiveAgents: invoke('computer-preview:get-active-agents', 0, 'hub', actorIdsOf),
    onActiveAgents: push('computer-preview:active-agents', actorIdsOf),
    getPermissions: invoke('computer-permissions:get', 0, 'hub', permissionsOf),
    openPermissionSettings: own,
    closePermissionGuide: invoke('computer-permissions:close-guide', 0, 'hub', nothing),
    relaunchApp: invoke('computer-permissions:relaunch', 0, 'hub', nothing),
    stopAll: invoke('computer-preview:stop-all', 0, 'hub', nothing),
    stopAgent: invoke('computer-preview:stop-agent', 1, 'hub', nothing),
  },
} satisfies Record<string, Members>;

/**
 * Further objects on the `window` of SSH hosts' pages. These pages come from the host, so they get no access to files,
 * guests or settings of this computer.
 */
export const sshGlobals = {
  electronNative: {
    getZoomLevel: electronNative.getZoomLevel,
    setTitleBarOverlay: electronNative.setTitleBarOverlay,
    minimize: electronNative.minimize,
    maximize: electronNative.maximize,
    unmaximize: electronNative.unmaximize,
    isMaximized: electronNative.isMaximized,
    customWindowControls: electronNative.customWindowControls,
    onMaximizedChange: electronNative.onMaximizedChange,
    close: electronNative.close,
    toggleDevTools: electronNative.toggleDevTools,
    zoomIn: electronNative.zoomIn,
    zoomOut: electronNative.zoomOut,
    resetZoom: electronNative.resetZoom,
    openExternal: electronNative.openExternal,
    showContextMenu: electronNative.showContextMenu,
    closeContextMenu: electronNative.closeContextMenu,
    revealInFilePicker: own,
  },
  sshRemote: {
    kind: own,
    getState: invoke('ssh:get-state', 0, 'any'),
    stopServer: invoke('ssh:stop-server', 0, 'ssh'),
    onIntent: own,
    openLocalWindow: own,
  },
  // The page uses the microphone only if it finds all three members. Here `requestAccess` only tells the state: the
  // application itself asks the user about the host.
  desktopMic: { ...desktopMic, requestAccess: desktopMic.getAccessStatus },
} satisfies Record<string, Members>;

type MessageKind = 'invoke' | 'one-way' | 'sync';

interface ChannelRule {
  kind: MessageKind;
  from: Caller;
}

/** Channels that only preload scripts use, and that are no member of the objects above. */
const scriptChannels: [string, MessageKind, Caller][] = [
  ['storage:get-items-sync', 'sync', 'any'],
  ['wcv:hub-cursor-hole-state', 'one-way', 'hub'],
  ['wcv:hub-probe-point-response', 'one-way', 'hub'],
  ['wcv:hub-hole-click', 'one-way', 'hub'],
  ['wcv:catcher-pointer-down', 'one-way', 'catcher'],
  ['wcv:catcher-pointer-move', 'one-way', 'catcher'],
  ['wcv:catcher-pointer-up', 'one-way', 'catcher'],
  ['wcv:catcher-pointer-leave', 'one-way', 'catcher'],
  ['wcv:catcher-wheel', 'one-way', 'catcher'],
  ['wcv:catcher-pinch', 'one-way', 'catcher'],
  ['wcv:catcher-drag', 'one-way', 'catcher'],
  ['webview:get-security-state', 'invoke', 'any'],
  ['webview:human-prompt-sync', 'sync', 'local'],
  ['computer-permissions:open-settings', 'invoke', 'hub'],
  ['ssh:list-hosts', 'invoke', 'hub'],
  ['ssh:forget-recent-host', 'invoke', 'hub'],
  ['ssh:connect', 'invoke', 'hub'],
  ['ssh:take-intent', 'invoke', 'ssh'],
  ['ssh:open-local-window', 'invoke', 'ssh'],
  ['ssh:message-box', 'sync', 'ssh'],
];

function* rulesOf(members: Members): Generator<[string, ChannelRule]> {
  for (const member of Object.values(members)) {
    if (member.kind === 'object') yield* rulesOf(member.members);
    if (member.kind === 'counted') yield [member.state, { kind: 'one-way', from: member.from }];
    if (member.kind === 'one-way') yield [member.channel, { kind: 'one-way', from: member.from }];
    if (member.kind === 'invoke' || member.kind === 'command') {
      yield [member.channel, { kind: 'invoke', from: member.from }];
    }
  }
}

/** All channels on which pages may call the main process. */
export const channelRules: ReadonlyMap<string, ChannelRule> = new Map([
  ...[commonGlobals, localGlobals, sshGlobals]
    .flatMap((globals) => Object.values<Members>(globals))
    .flatMap((members) => [...rulesOf(members)]),
  ...scriptChannels.map(([channel, kind, from]) => [channel, { kind, from }] as const),
]);
