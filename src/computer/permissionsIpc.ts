import { app, ipcMain, shell, type WebContents } from 'electron';
import { onDocumentGone } from '../guest/documentEnd.ts';
import { lifecycle } from '../util/lifecycle.ts';
import { PRODUCT_DISPLAY_NAME } from '../util/product.ts';
import { within } from '../util/within.ts';
import { type Guard, type Handlers, handleChannels } from '../windows/ipc/channelHandlers.ts';
import { desktopHelperPath, helperEnv } from './environment.ts';
import { hubTccGrants } from './grants.ts';
import { resolveGuideApp } from './guideApp.ts';
import { isFromHub } from './hubPages.ts';
import { PermissionGuide } from './permissionGuide.ts';
import { PERMISSION_PANES, permissionPaneUrl, requirePane } from './permissionPanes.ts';
import { type GrantsSample, PermissionTracker } from './permissionTracker.ts';

const REFRESH_HELLO_TIMEOUT_MS = 2000;

type ComputerUse = () => typeof import('./computerUse.ts') | undefined;

/** Lets Hub pages help the user to grant the permissions that computer use needs. */
export function registerComputerPermissionsIpc(computerUse: ComputerUse): void {
  const permissions = new Permissions(computerUse);
  const handlers: Handlers = {
    'computer-permissions:get': () => permissions.get(),
    'computer-permissions:open-settings': ({ sender }, pane) =>
      permissions.openSettings(sender, pane),
    'computer-permissions:close-guide': () => permissions.closeGuide(),
    'computer-permissions:relaunch': relaunch,
  };
  handleChannels(ipcMain, handlers, { hub: hubOnly });
}

const hubOnly: Guard = (_channel, event) => {
  if (!isFromHub(event)) throw new Error('computer permissions: not allowed from this frame');
};

/** Quits the application, which then starts again. */
function relaunch(): void {
  lifecycle.restartArguments ??= [];
  if (!lifecycle.isQuitting) app.quit();
}

class Permissions {
  readonly #computerUse: ComputerUse;
  readonly #tracker = new PermissionTracker(hubTccGrants);
  readonly #guide = new PermissionGuide({
    helperPath: desktopHelperPath(),
    env: helperEnv(process.env, app.isPackaged),
  });
  #latest: GrantsSample = this.#tracker.sample();
  /** Stops watching the page that asked for the guide. Set as long as that page wants it. */
  #unwatchPage: (() => void) | undefined;

  constructor(computerUse: ComputerUse) {
    this.#computerUse = computerUse;
  }

  /** Reads the permissions. Tells the language server of a change before the page learns of it. */
  async get(): Promise<GrantsSample> {
    const former = this.#latest;
    const sample = this.#tracker.sample();
    this.#latest = sample;
    const changed = PERMISSION_PANES.filter((pane) => sample[pane] !== former[pane]);
    for (const pane of changed) if (sample[pane]) this.#guide.setGranted(pane);
    // The helper's own permissions can change without those of the Hub.
    const refreshed = Promise.resolve(this.#computerUse()?.refreshComputerHello());
    if (changed.length > 0) await within(REFRESH_HELLO_TIMEOUT_MS, refreshed);
    return sample;
  }

  /** Opens the settings and shows the guide. Nothing here makes macOS itself ask the user. */
  async openSettings(page: WebContents, pane: unknown): Promise<object> {
    requirePane(pane);
    this.#unwatchPage?.();
    const unwatchPage = onDocumentGone(page, () => this.closeGuide());
    this.#unwatchPage = unwatchPage;
    const guideApp = resolveGuideApp(app.getPath('exe'));
    const reply = (isGranted: boolean, isShown = false) => ({
      registered: isGranted ? 'already-granted' : 'skipped',
      promptedThisSession: false,
      guide: isShown ? 'shown' : 'unavailable',
      appName: guideApp?.name ?? PRODUCT_DISPLAY_NAME,
    });
    const wasGranted = this.#tracker.sample()[pane];
    await shell.openExternal(permissionPaneUrl(pane));
    // There is a newer request, or the page doesn't want the guide any more.
    if (this.#unwatchPage !== unwatchPage) return reply(wasGranted);
    if (!wasGranted && !this.#tracker.sample()[pane]) {
      return reply(false, this.#guide.show(pane, guideApp));
    }
    this.closeGuide();
    return reply(true);
  }

  closeGuide(): void {
    this.#unwatchPage?.();
    this.#unwatchPage = undefined;
    this.#guide.close();
  }
}
