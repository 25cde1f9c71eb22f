/*
 * Tells pages which WSL distributions there are, and relaunches with the one they name. A failed
 * listing gets the same answer as a computer without WSL, so pages have one shape to handle.
 */
import { getActiveWslDistro, listWslDistros } from '../../languageServer/wsl/distros.ts';
import { isWslAvailable } from '../../languageServer/wsl/tool.ts';
import { relaunchWithWslDistro } from '../wslMenus.ts';
import type { Handlers } from './channelHandlers.ts';

const UNAVAILABLE = { available: false, activeDistro: null, distros: [] };

export const wslHandlers: Handlers = {
  'wsl:get-state': async () => {
    if (!isWslAvailable()) return UNAVAILABLE;
    try {
      const distros = await listWslDistros();
      return {
        available: true,
        activeDistro: getActiveWslDistro(),
        distros: distros.map(({ name, isDefault }) => ({ name, isDefault })),
      };
    } catch (error) {
      // Only this log tells a failed listing from missing WSL.
      console.error('wsl:get-state failed:', error);
      return UNAVAILABLE;
    }
  },
  'wsl:connect': (_event, distro) => relaunchWithWslDistro(String(distro ?? '')),
};
