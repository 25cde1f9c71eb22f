import type { BrowserWindow } from 'electron';
import { isSameOrigin, openExternalSafely } from '../../../windows/externalLinks.ts';
import type { NavigationPolicy } from '../../../windows/navigationGuard.ts';
import { isRemoteOpenableUrl } from '../../localNetwork.ts';
import {
  type DisconnectedPageAction,
  disconnectedPageAction,
  isDisconnectedPageLink,
} from '../windows/disconnectedPage.ts';

/** Confines the page of an SSH window, in addition to the rules of its session. */
export function hardenRemoteWindow({ webContents: contents }: BrowserWindow): void {
  contents.on('will-attach-webview', (event) => event.preventDefault());
  contents.on('select-bluetooth-device', (event, _devices, choose) => {
    event.preventDefault();
    choose('');
  });
  // A page that moves its window could make the user click on the window below.
  contents.on('content-bounds-updated', (event) => event.preventDefault());
  // The tunnel through ssh carries no UDP: WebRTC would connect from this computer.
  contents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
}

interface RemoteNavigationOptions {
  /** Origin of the host's page. Undefined while the host isn't connected. */
  allowedOrigin(): string | undefined;
  /** Called when the user presses a button on the disconnected page. */
  onPageAction(action: DisconnectedPageAction): void;
  openUrl(url: string): void;
}

/** Lets an SSH window navigate only within its host's page. Links to other sites open outside. */
export function remoteNavigationPolicy(options: RemoteNavigationOptions): NavigationPolicy {
  const { allowedOrigin, onPageAction, openUrl } = options;
  return {
    allowsNavigation(url) {
      const own = allowedOrigin();
      return own !== undefined && isSameOrigin(url, own);
    },
    openOutside(url, contents) {
      if (!isDisconnectedPageLink(url)) {
        openRemoteUrl(url, openUrl);
        return;
      }
      const action = disconnectedPageAction(contents, url);
      if (action) onPageAction(action);
    },
  };
}

/**
 * Opens a link of a host's page in the system's browser, unless it leads into the local network: there the browser
 * may be signed in as the user.
 */
export function openRemoteUrl(
  url: unknown,
  open: (url: string) => void = (link) => void openExternalSafely(link, 'unconfirmed'),
): 'opened' | 'blocked' {
  if (typeof url !== 'string' || !isRemoteOpenableUrl(url)) return 'blocked';
  open(url);
  return 'opened';
}
