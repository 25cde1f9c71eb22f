import { ElectronObject } from '../electronObject.ts';

/** Electron's `powerMonitor`. Tests wake the computer up and lock its screen. */
class PowerMonitor
  extends ElectronObject
  implements Pick<Electron.PowerMonitor, 'getSystemIdleState'>
{
  isLocked = false;

  getSystemIdleState(): 'active' | 'locked' {
    return this.isLocked ? 'locked' : 'active';
  }

  /** Sets whether the screen is locked. Electron emits the events on macOS and Windows only. */
  setLocked(isLocked: boolean): void {
    this.isLocked = isLocked;
    if (process.platform !== 'linux') this.emit(isLocked ? 'lock-screen' : 'unlock-screen');
  }
}

export const powerMonitor = new PowerMonitor();
