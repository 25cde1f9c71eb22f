import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

/** Whether a developer wants windows to open without taking the focus. */
export const startInactive = () => !app.isPackaged && process.env.VMR_HUB_START_INACTIVE === '1';

/** Shows the application in macOS's Dock. */
export function bringIntoDock(inactive: boolean): void {
  if (!app.dock) return;
  // `dock.show` would activate the application.
  if (inactive) app.setActivationPolicy('regular');
  else void app.dock.show();
  // macOS adapts the bundle's own icon to dark and tinted Docks. An icon set here would stay the same.
  const hasAdaptiveIcon = app.isPackaged && existsSync(join(process.resourcesPath, 'Assets.car'));
  if (!hasAdaptiveIcon) app.dock.setIcon(join(app.getAppPath(), 'icon.png'));
}
