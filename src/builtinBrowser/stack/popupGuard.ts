import type { WebFrameMain } from 'electron';
import { liveFramesOf } from '../../guest/liveFrames.ts';
import { FRAME_READY_CHANNEL } from '../../guest/scripts/frameMessages.ts';
import { POPUP_GUARD_ISOLATED_WORLD_ID, runInFrame } from '../../guest/scripts/isolatedWorlds.ts';
import { pageCall } from '../../util/pageCall.ts';
import { within } from '../../util/within.ts';
import { NON_ELEVATED_POPUP_SUPPRESSION_CSS } from './popupSuppressionCss.ts';
import type { StackedTab } from './stackedTab.ts';

/** Keeps a tab that isn't on top from opening native popups, which would lie above everything. */
export class PopupGuard {
  readonly #tab: StackedTab;
  /** The state that the tab's frames were last told. */
  #isOnTop: boolean | undefined;
  /** Runs of the guard's script that are under way. */
  readonly #runs = new Set<Promise<unknown>>();

  constructor(tab: StackedTab) {
    this.#tab = tab;
    tab.entry.guest.ipc.on(FRAME_READY_CHANNEL, ({ senderFrame }) => {
      if (senderFrame) this.#tell(senderFrame);
    });
  }

  /** Brings all frames and the file chooser in line with the tab's layer. */
  sync(): void {
    const { entry, isOnTop, session } = this.#tab;
    if (this.#isOnTop === isOnTop) return;
    this.#isOnTop = isOnTop;
    for (const frame of liveFramesOf(entry.guest)) this.#tell(frame);
    void session.syncFileChoosers();
  }

  /**
   * Resolves when the guard is in force in all frames, or has timed out: to be awaited before a press is
   * sent.
   */
  async beforeInput(): Promise<void> {
    const { isOnTop, session, controller } = this.#tab;
    if (isOnTop) return;
    this.sync();
    const ready = Promise.all([...this.#runs, session.syncFileChoosers()]);
    await within(controller.pageEnableTimeoutMs, ready);
  }

  #tell(frame: WebFrameMain): void {
    const { entry, isOnTop, controller } = this.#tab;
    const mayChoose = controller.fileChooserController.isFileChooserAllowed(entry.webContentsId);
    const told = runInFrame(frame, {
      worldId: POPUP_GUARD_ISOLATED_WORLD_ID,
      scripts: [{ code: pageCall('popupGuard', !isOnTop, mayChoose) }],
      styles: isOnTop ? '' : NON_ELEVATED_POPUP_SUPPRESSION_CSS,
    });
    // A frame that goes away never answers. A busy one runs the script before it handles the press.
    const run = within(controller.pageEnableTimeoutMs, told)
      .catch(() => {})
      .finally(() => this.#runs.delete(run));
    this.#runs.add(run);
  }
}
