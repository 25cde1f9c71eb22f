import { app, ipcMain, shell, type WebContents } from 'electron';
import { onDocumentGone } from '../guest/documentEnd.ts';
import { lifecycle } from '../util/lifecycle.ts';
import { PRODUCT_DISPLAY_NAME } from '../util/product.ts';
import { within } from '../util/within.ts';
import { type Guard, type Handlers, registerHandlers } from '../windows/ipc/registerHandlers.ts';
import { desktopHelperPath, helperEnv } from './environment.ts';
import { hubTccGrants } from './grants.ts';
import { resolveGuideApp } from './guideApp.ts';
import { isFromHub } from './hubPages.ts';
import { PermissionGuide } from './permissionGuide.ts';
import { PERMISSION_PANES, permissionPaneUrl, requirePane } from './permissionPanes.ts';
import { type GrantsSample, PermissionTracker } from './permissionTracker.ts';

const REFRESH_HELLO_TIMEOUT_MS = 2000;

type ComputerUse = () => typeof import('./computerUse.ts') | undefined;

/** Lets Hub pages help the user to give the application the rights that computer use needs. */
export function registerComputerPermissionsIpc(computerUse: ComputerUse): void {
  const permissions = new Permissions(computerUse);
  const handlers: Handlers = {
    'computer-permissions:get': () => permissions.get(),
    'computer-permissions:open-settings': ({ sender }, pane) =>
      permissions.openSettings(sender, pane),
    'computer-permissions:close-guide': () => permissions.closeGuide(),
    'computer-permissions:relaunch': relaunch,
  };
  registerHandlers(ipcMain, handlers, { hub: hubOnly });
}

const hubOnly: Guard = (_channel, event) => {
  if (!isFromHub(event)) throw new Error('computer permissions: not allowed from this frame');
};

/** The quit itself sees to the new start. */
function relaunch(): void {
  lifecycle.returnsWith ??= [];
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
  /** Of the latest request for a guide, as long as its page wants one. */
  #unwatchPage: (() => void) | undefined;

  constructor(computerUse: ComputerUse) {
    this.#computerUse = computerUse;
  }

  /** The language server hears of a change before the page does. */
  async get(): Promise<GrantsSample> {
    const former = this.#latest;
    const sample = this.#tracker.sample();
    this.#latest = sample;
    const changed = PERMISSION_PANES.filter((pane) => sample[pane] !== former[pane]);
    for (const pane of changed) if (sample[pane]) this.#guide.setGranted(pane);
    // The helper's own rights can change without ours.
    const refreshed = Promise.resolve(this.#computerUse()?.refreshComputerHello());
    if (changed.length > 0) await within(REFRESH_HELLO_TIMEOUT_MS, refreshed);
    return sample;
  }

  /** Nothing here makes the system ask the user: the guide shows what there is to do. */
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
    // A newer request decides now, or nobody needs a guide any more.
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
