import { app, dialog } from 'electron';
import type { LsStartOptions } from '../languageServer/lsLaunch.ts';
import {
  listWslDistros,
  persistWslDistro,
  readPersistedWslDistro,
  setActiveWslDistro,
} from '../languageServer/wsl/distros.ts';
import { ensureServerInstalled } from '../languageServer/wsl/install.ts';
import { isForemarkBuild } from '../util/edition.ts';
import { lifecycle } from '../util/lifecycle.ts';
import { getWslStatePath } from '../util/paths.ts';
import { HEADLESS } from '../util/runMode.ts';
import { createProvisionSplash, type ProvisionSplash } from './provisionSplash.ts';
import { StartupFailure } from './startupFailure.ts';

/** Installs the language server in this run's WSL distribution if needed. Undefined for a run outside WSL. */
export async function prepareWslServer(): Promise<LsStartOptions['wsl']> {
  const distro = resolveStartupWslDistro();
  if (!distro) return;
  if (!(await wslDistroExists(distro))) return fallBackToLocal(distro);
  setActiveWslDistro(distro);
  return { distro, binaryPath: await installServer(distro) };
}

/** The WSL distribution for this run. Empty for a run outside WSL. */
export function resolveStartupWslDistro(platform = process.platform, env = process.env): string {
  if (platform !== 'win32') return '';
  const { commandLine } = app;
  // The switch without a value asks for a run outside WSL.
  if (commandLine.hasSwitch('wsl-distro')) return commandLine.getSwitchValue('wsl-distro');
  return env.VELMORA_WSL_DISTRO || readPersistedWslDistro(getWslStatePath());
}

async function wslDistroExists(distro: string): Promise<boolean> {
  try {
    return (await listWslDistros()).some(({ name }) => name === distro);
  } catch (error) {
    console.error('[WSL] Failed to list distros:', error);
    return false;
  }
}

function fallBackToLocal(distro: string): undefined {
  console.warn(`[WSL] Distro "${distro}" is not installed; opening locally instead.`);
  persistWslDistro(getWslStatePath(), '');
  if (HEADLESS) return;
  void dialog.showMessageBox({
    type: 'warning',
    title: 'WSL distro not found',
    message: `The WSL distro "${distro}" is no longer installed.`,
    detail: 'Quorvane opened on Windows instead.',
  });
}

async function installServer(distro: string): Promise<string> {
  let splash: ProvisionSplash | undefined;
  const showStatus = (status: string) => {
    if (HEADLESS || lifecycle.isQuitting) return;
    splash ??= createProvisionSplash(distro);
    splash.setStatus(status);
  };
  try {
    return await ensureServerInstalled(distro, app.getVersion(), isForemarkBuild(), showStatus);
  } catch (error) {
    // The next start runs outside WSL, so that it doesn't fail again. A quit during the installation is no failure.
    if (!lifecycle.isQuitting) persistWslDistro(getWslStatePath(), '');
    throw new StartupFailure(
      'WSL setup failed',
      `Failed to install the server into WSL distro "${distro}":\n${(error as Error).message}`,
    );
  } finally {
    splash?.close();
  }
}
