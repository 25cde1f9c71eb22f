import type { WebContents, WebFrameMain } from 'electron';
import { liveFramesOf } from '../../guest/liveFrames.ts';
import {
  executeScriptInFrameIsolatedWorld,
  executeScriptInIsolatedWorldWhenReady,
  POPUP_GUARD_ISOLATED_WORLD_ID,
  waitForWebContentsCanExecuteJs,
} from '../../guest/scripts/isolatedWorlds.ts';
import { pageCall } from '../../util/pageCall.ts';
import { within } from '../../util/within.ts';
import { NON_ELEVATED_POPUP_SUPPRESSION_CSS } from './popupSuppressionCss.ts';
import type { TabDocument } from './tabDocument.ts';

/** Native popups of a tab would lie above everything: one that isn't on top may open none. */
export class PopupGuard {
  readonly #document: TabDocument;
  /** The key of the style sheet, once it is in. */
  #styles: Promise<string> | undefined;
  /** What the guard was last told, and the file chooser. */
  #isGuarding: boolean | undefined;
  #keepsFiles: boolean | undefined;
  #guarding: Promise<unknown> | undefined;
  #waitsForLoad = false;

  constructor(document: TabDocument) {
    this.#document = document;
  }

  /** Brings styles, guard and file chooser in line with the tab's layer. */
  sync(): void {
    // A page that has crashed never answers. Its next document asks again.
    if (!this.#document.isLive) return;
    const { isOnTop, session } = this.#document.tab;
    if (isOnTop) this.removeStyles();
    else this.#insertStyles();
    if (this.#isGuarding !== !isOnTop) this.#syncGuard();
    if (this.#keepsFiles !== !isOnTop) void session.syncFileChoosers();
    this.#keepsFiles = !isOnTop;
  }

  /** The document is whole: what was set while it came up may not be there. */
  renew(): void {
    this.removeStyles();
    this.#isGuarding = undefined;
    this.sync();
  }

  removeStyles(): void {
    this.#styles?.then((key) => this.#guest.removeInsertedCSS(key)).catch(() => {});
    this.#styles = undefined;
  }

  /** Done once a press can't open a popup that the tab may not have. */
  async beforeInput(): Promise<void> {
    const { isOnTop, session, controller } = this.#document.tab;
    if (isOnTop) return;
    this.sync();
    const ready = Promise.allSettled([this.#styles, this.#guarding, session.syncFileChoosers()]);
    // A page that ends or moves on never answers. A busy one takes the press after all this.
    await within(controller.pageEnableTimeoutMs, ready);
  }

  /** Starts the guard in every frame within the page. */
  guardSubframes(): Promise<unknown>[] {
    const code = this.#code;
    return liveFramesOf(this.#guest)
      .filter((frame) => frame.parent)
      .map((frame) => guardFrame(frame, code));
  }

  get #guest(): WebContents {
    return this.#document.tab.entry.guest;
  }

  get #code(): string {
    const { isOnTop, controller } = this.#document.tab;
    const mayChooseFiles = controller.fileChooserController.isFileChooserAllowed(this.#guest.id);
    return pageCall('popupGuard', !isOnTop, mayChooseFiles);
  }

  #insertStyles(): void {
    if (this.#styles) return;
    const styles = this.#guest.insertCSS(NON_ELEVATED_POPUP_SUPPRESSION_CSS, { cssOrigin: 'user' });
    this.#styles = styles;
    styles.catch(() => {
      // The next sync inserts them again.
      if (this.#styles === styles) this.#styles = undefined;
    });
  }

  #syncGuard(): void {
    const guest = this.#guest;
    // The first document brings the guard with it.
    if (guest.getURL().trim() === '') return;
    if (guest.isLoadingMainFrame()) {
      this.guardSubframes();
      void this.#syncAfterLoad();
      return;
    }
    this.#isGuarding = !this.#document.tab.isOnTop;
    const scripts = [{ code: this.#code }];
    this.#guarding = Promise.allSettled([
      executeScriptInIsolatedWorldWhenReady(guest, POPUP_GUARD_ISOLATED_WORLD_ID, scripts),
      ...this.guardSubframes(),
    ]);
  }

  /** However often the layer changes while a page loads, it costs one run afterwards. */
  async #syncAfterLoad(): Promise<void> {
    if (this.#waitsForLoad) return;
    this.#waitsForLoad = true;
    await waitForWebContentsCanExecuteJs(this.#guest);
    this.#waitsForLoad = false;
    this.sync();
  }
}

const guardFrame = (frame: WebFrameMain, code: string): Promise<unknown> =>
  executeScriptInFrameIsolatedWorld(frame, POPUP_GUARD_ISOLATED_WORLD_ID, [{ code }]).catch(
    () => {},
  );
