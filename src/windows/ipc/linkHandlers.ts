import { fileURLToPath } from 'node:url';
import { shell, type WebContents } from 'electron';
import { getActiveWslDistro } from '../../languageServer/wsl/distros.ts';
import { distroToWindowsPath } from '../../languageServer/wsl/paths.ts';
import { atMostIn } from '../../util/rateLimits.ts';
import { isRemoteContents, remoteBackendOf } from '../backends.ts';
import { openExternalSafely } from '../externalLinks.ts';
import { setExtensionAuthorities } from '../schemes/pluginProxy.ts';
import type { Handlers } from './channelHandlers.ts';

/** What pages of SSH hosts need from the connection to their host. */
export interface RemoteLinks {
  /** The plug-ins of the sender's host, while that is connected. `refresh` resolves with the reason of a failure. */
  sidecarRoutesFor(sender: WebContents): { refresh(): Promise<string | undefined> } | undefined;
  /** Opens a link in the system's browser, unless it leads into the local network. */
  openRemoteUrl(sender: WebContents, url: unknown): 'opened' | 'blocked';
}

/** Logged refusals, which pages of SSH hosts can cause without end. */
const MAX_WARNINGS_A_MINUTE = 20;

/** Handlers for links, file-manager requests and plug-in lists of Hub pages. */
export function linkHandlers(remote: () => RemoteLinks | undefined): Handlers {
  const mayWarn = atMostIn(60_000, MAX_WARNINGS_A_MINUTE);
  const warn = (text: string) => {
    if (mayWarn()) console.warn(`[SSH] ${text}`);
  };
  return {
    'shell:open-external': async ({ sender }, url) => {
      if (!isRemoteContents(sender)) return openExternalSafely(url, 'confirmed');
      if (remote()?.openRemoteUrl(sender, url) === 'opened') return;
      const label = remoteBackendOf(sender)?.label ?? 'an SSH window';
      warn(`Not opening a link from ${label}: blocked.`);
    },
    'shell:reveal-in-file-picker': (_event, url) => {
      const distro = getActiveWslDistro();
      const path = distro
        ? distroToWindowsPath(fileURLToPath(String(url), { windows: false }), distro)
        : fileURLToPath(String(url));
      shell.showItemInFolder(path);
    },
    'extensions:send-authorities': async ({ sender }, authorities) => {
      if (!isRemoteContents(sender)) {
        setExtensionAuthorities((authorities ?? {}) as Record<string, string>);
        return;
      }
      const backend = remoteBackendOf(sender);
      const routes = remote()?.sidecarRoutesFor(sender);
      if (!backend || !routes) {
        throw new Error('extensions:send-authorities is not available in this SSH window');
      }
      const reason = await routes.refresh();
      if (reason) warn(`${backend.label}: listing its sidecars failed: ${reason}`);
    },
  };
}
