import { powerMonitor } from 'electron';

/** Says whether the user's screen is locked, at once and whenever that changes. Returns what ends it. */
export function watchScreenLock(onChange: (isLocked: boolean) => void): () => void {
  const look = () => onChange(powerMonitor.getSystemIdleState(1) === 'locked');
  const lock = () => onChange(true);
  const unlock = () => onChange(false);
  powerMonitor.on('lock-screen', lock);
  powerMonitor.on('unlock-screen', unlock);
  // Another user has the computer. Who returns may find the screen locked.
  powerMonitor.on('user-did-resign-active', lock);
  powerMonitor.on('user-did-become-active', look);
  look();
  return () => {
    powerMonitor.off('lock-screen', lock);
    powerMonitor.off('unlock-screen', unlock);
    powerMonitor.off('user-did-resign-active', lock);
    powerMonitor.off('user-did-become-active', look);
  };
}
