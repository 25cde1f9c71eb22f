import { Offered } from '../offered.ts';

/** Tests let the computer wake up, and lock its screen. */
class PowerMonitor extends Offered implements Pick<Electron.PowerMonitor, 'getSystemIdleState'> {
  isLocked = false;

  getSystemIdleState(): 'active' | 'locked' {
    return this.isLocked ? 'locked' : 'active';
  }

  /** Only macOS and Windows tell of it. */
  setLocked(isLocked: boolean): void {
    this.isLocked = isLocked;
    if (process.platform !== 'linux') this.emit(isLocked ? 'lock-screen' : 'unlock-screen');
  }
}

export const powerMonitor = new PowerMonitor();
