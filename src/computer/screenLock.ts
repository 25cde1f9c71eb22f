import { powerMonitor } from 'electron';

/** Reports whether the screen is locked, now and at each change. Returns the function that stops this. */
export function watchScreenLock(onChange: (isLocked: boolean) => void): () => void {
  const look = () => onChange(powerMonitor.getSystemIdleState(1) === 'locked');
  const lock = () => onChange(true);
  const unlock = () => onChange(false);
  powerMonitor.on('lock-screen', lock);
  powerMonitor.on('unlock-screen', unlock);
  // Another user's session is shown. The screen may be locked when this user's returns.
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
