import { existsSync } from 'node:fs';
import type { GuideApp } from './guideApp.ts';
import { GuidePanel, type GuidePanelOptions } from './guidePanel.ts';
import type { PermissionPane } from './permissionPanes.ts';

/** Helps the user to grant a permission in the settings of macOS, with one panel at most. */
export class PermissionGuide {
  readonly #helper: Pick<GuidePanelOptions, 'helperPath' | 'env'>;
  #panel: GuidePanel | undefined;

  constructor(helper: Pick<GuidePanelOptions, 'helperPath' | 'env'>) {
    this.#helper = helper;
  }

  /** Shows the panel for a page of the settings. Returns whether there is one now. */
  show(pane: PermissionPane, app: GuideApp | undefined): boolean {
    if (this.#panel?.pane === pane && !this.#panel.isClosing) {
      this.#panel.showTile();
      return true;
    }
    this.close();
    if (!app) return false;
    if (!existsSync(this.#helper.helperPath)) {
      log('helper binary missing; no guide');
      return false;
    }
    try {
      const panel: GuidePanel = new GuidePanel({
        ...this.#helper,
        pane,
        app,
        log,
        onEnd: (why) => {
          if (this.#panel !== panel) return;
          this.#panel = undefined;
          log(`guide gone (${why}); not restarting`);
        },
      });
      this.#panel = panel;
      return panel.hasStarted;
    } catch (error) {
      log(`spawn failed: ${error}`);
      return false;
    }
  }

  close(): void {
    this.#panel?.close();
    this.#panel = undefined;
  }

  /** Closes the panel if it is about this permission, which has been granted. */
  setGranted(pane: PermissionPane): void {
    if (this.#panel?.pane === pane) this.close();
  }
}

const log = (text: string) => console.log(`[PermGuide] ${text}`);
