import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { ipcMain, type WebContents } from 'electron';
import type { StorageManager } from '../../store/storageManager.ts';
import { isRemoteContents } from '../backends.ts';
import type { HubWindow } from '../registry.ts';
import { updateTrayAgentCount } from '../tray.ts';
import { type Handlers, handleChannels } from './channelHandlers.ts';
import { ContextMenus } from './contextMenus.ts';
import { linkHandlers, type RemoteLinks } from './linkHandlers.ts';
import { microphoneHandlers } from './microphoneHandlers.ts';
import { notificationHandlers } from './notifications.ts';
import { hubPageOnly, localOnly } from './senders.ts';
import { type PageStore, storageHandlers } from './storageHandlers.ts';
import { themeColorHandlers } from './themeColor.ts';
import { windowHandlers } from './windowHandlers.ts';
import { workspaceHandlers } from './workspacePickers.ts';
import { wslHandlers } from './wslHandlers.ts';

/** What the handlers need for pages of SSH hosts. Without it, calls of these pages are refused. */
export interface RemoteServices extends RemoteLinks {
  /** Whether the window shows a question about its host, or is about to. */
  hostQuestionBusy(window: HubWindow): boolean;
  resolveStorage(sender: WebContents): PageStore | undefined;
}

export interface IpcHandlerDeps {
  storage: StorageManager;
  updater: {
    getLastState(): unknown;
    checkForUpdates(isManual: boolean): Promise<void>;
    quitAndInstall(): Promise<void>;
    broadcastState(state: { type: 'ready' }): void;
  };
  /** Returns a deep link that no page has got yet, and forgets it. */
  takeDeepLink(): string | null;
  appLogPath(): string;
  ideInstallPath(): string;
  /** Undefined until the module for SSH hosts has loaded. */
  remote?: () => RemoteServices | undefined;
  /** Handlers for the built-in browser's guests. */
  guests?: Handlers;
}

/** Registers the handlers for messages of Hub pages. Returns the function that closes a window's context menu. */
export function registerIpcHandlers(deps: IpcHandlerDeps) {
  const { storage, remote = () => undefined } = deps;
  const contextMenus = new ContextMenus((window) => remote()?.hostQuestionBusy(window) ?? false);
  const handlers: Handlers = {
    ...windowHandlers,
    ...contextMenus.handlers,
    ...notificationHandlers,
    ...microphoneHandlers,
    ...workspaceHandlers,
    ...wslHandlers,
    ...applicationHandlers(deps),
    ...storageHandlers(storage, (sender) => remote()?.resolveStorage(sender)),
    ...linkHandlers(remote),
    ...themeColorHandlers(storage),
    ...deps.guests,
  };
  handleChannels(ipcMain, handlers, { local: localOnly, hub: hubPageOnly });
  return { closeContextMenu: (window: HubWindow) => contextMenus.closeIn(window) };
}

function applicationHandlers(deps: IpcHandlerDeps): Handlers {
  const { updater, takeDeepLink, appLogPath, ideInstallPath } = deps;
  return {
    'updater:get-state': () => updater.getLastState(),
    'updater:check-for-updates': () => void updater.checkForUpdates(true),
    'updater:quit-and-install': () => updater.quitAndInstall(),
    'updater:apply': () => updater.broadcastState({ type: 'ready' }),
    'deep-link:get-stored': ({ sender }) => (isRemoteContents(sender) ? null : takeDeepLink()),
    'logs:get-app-log': () =>
      readFile(appLogPath(), 'utf8').catch((error) => `Failed to read logs: ${error}`),
    'ide:is-installed': () => existsSync(ideInstallPath()),
    // The tray shows only the number of agents on this computer.
    'agent:update-active-count': ({ sender }, count) => {
      if (!isRemoteContents(sender)) updateTrayAgentCount(Number(count));
    },
  };
}
