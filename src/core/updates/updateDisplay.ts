import { type BaseWindow, dialog, Menu, type MessageBoxOptions } from 'electron';
import { showBox } from '../../windows/showBox.ts';
import type { HubWindows } from '../publishToHubPages.ts';
import type { MenuUpdateStep, UpdateStatus } from './updateState.ts';

/** Shows users the progress of an update. */
export interface UpdateDisplay {
  pushState(state: UpdateStatus): void;
  /** Updates the menu's update item, which exists only on macOS. */
  showMenuStep(step: MenuUpdateStep, enabled: boolean): void;
  sayUpToDate(): void;
  sayNotInstalled(reason: string): void;
}

interface UpdateWindows extends HubWindows {
  getFocusedHubWindow(): BaseWindow | null | undefined;
}

export function updateDisplay(windows: UpdateWindows): UpdateDisplay {
  const say = (text: MessageBoxOptions) => {
    const parent = windows.getFocusedHubWindow() ?? windows.getHubWindows()[0];
    const box = { ...text, buttons: ['OK'] };
    void (parent ? showBox(parent, box) : dialog.showMessageBox(box));
  };
  return {
    pushState(state) {
      for (const window of windows.getHubWindows()) {
        const page = windows.getHubWebContents(window);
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
