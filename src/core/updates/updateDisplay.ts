/*
 * Turns the progress of an update into what users see: messages to the Hub pages, the application
 * menu's item and message boxes. The returned object keeps no state, so windows and menu are
 * looked up anew at each call.
 */
import { dialog, Menu, type MessageBoxOptions } from 'electron';
import { getFocusedHubWindow, getHubWebContents, getHubWindows } from '../../windows/registry.ts';
import { showBox } from '../../windows/showBox.ts';
import type { MenuUpdateStep, UpdateStatus } from './updateState.ts';

/** Shows users the progress of an update. */
export interface UpdateDisplay {
  pushState(state: UpdateStatus): void;
  /** Updates the menu's update item, which exists only on macOS. */
  showMenuStep(step: MenuUpdateStep, enabled: boolean): void;
  sayUpToDate(): void;
  sayNotInstalled(reason: string): void;
}

export function updateDisplay(): UpdateDisplay {
  const say = (text: MessageBoxOptions) => {
    // Without a focused Hub window the first one becomes the parent, and with none open the box
    // stands alone.
    const parent = getFocusedHubWindow() ?? getHubWindows()[0];
    const box = { ...text, buttons: ['OK'] };
    void (parent ? showBox(parent, box) : dialog.showMessageBox(box));
  };
  return {
    pushState(state) {
      for (const window of getHubWindows()) {
        const page = getHubWebContents(window);
        // A window may have no page, or a destroyed one, on which a send would throw and keep
        // later windows from hearing of the state.
        if (page && !page.isDestroyed()) page.send('updater:state-changed', state);
      }
    },
    showMenuStep(step, enabled) {
      const item = Menu.getApplicationMenu()?.getMenuItemById('check-for-updates');
      if (!item) return;
      item.label = step;
      item.enabled = enabled;
    },
    sayUpToDate: () =>
      say({ type: 'info', title: 'Check for Updates', message: 'No updates available' }),
    sayNotInstalled: (detail) =>
      say({
        type: 'error',
        title: 'Restart to Update',
        message: 'The update could not be installed',
        detail,
      }),
  };
}
