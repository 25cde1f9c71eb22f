import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

/** A development switch: windows open without taking the focus from the editor. */
export const startInactive = () => !app.isPackaged && process.env.VMR_HUB_START_INACTIVE === '1';

/** Gives the application its place in macOS's dock before a window opens. */
export function bringIntoDock(inactive: boolean): void {
  if (!app.dock) return;
  // Showing the dock icon would activate the application.
  if (inactive) app.setActivationPolicy('regular');
  else void app.dock.show();
  // The system draws a bundle's own icon for dark and tinted docks, which an image can't do.
  const hasAdaptiveIcon = app.isPackaged && existsSync(join(process.resourcesPath, 'Assets.car'));
  if (!hasAdaptiveIcon) app.dock.setIcon(join(app.getAppPath(), 'icon.png'));
}
