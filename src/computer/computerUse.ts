import { join } from 'node:path';
import { app, screen, systemPreferences } from 'electron';
import { getMainActuatorClient } from '../actuator/mainClient.ts';
import {
  type DesktopHostHandle,
  type DesktopHostOptions,
  startDesktopHost,
} from '../desktopHost/desktopHost.ts';
import {
  type HelperGrants,
  IdleHelperProbe,
  probeHelperOnce,
  type SurfaceInformation,
} from '../desktopHost/helperProbe.ts';
import {
  clearSavedPause,
  confinementCap,
  killSwitchEngaged,
  persistedActuatorId,
} from '../desktopHost/hostConfig.ts';
import { cuaEnv, desktopHelperPath, desktopScriptPath, helperEnv } from './environment.ts';

/** The helper that ships with this version of the application, for when it can't speak for itself. */
const BUNDLED_HELPER = {
  protocol_version: 1,
  helper_version: '0.2.0',
  confinement_version: 3,
  agent_queues: true,
};

let host: DesktopHostHandle | undefined;
const teardownHooks = new Set<() => void>();

const idleHelperProbe = new IdleHelperProbe({
  probeOnce: () =>
    probeHelperOnce(desktopHelperPath(), {
      env: helperEnv(process.env, app.isPackaged),
      noTcc: true,
    }),
  hubGrants: hubTccGrants,
  fallback: shellHelperProbe,
});

/** Lets the language server's agents use this Mac. Never fails: the application goes on without it. */
export function registerComputerUse(): void {
  if (process.platform !== 'darwin' || host) return;
  try {
    host = startDesktopHost(hostOptions());
  } catch (error) {
    console.error('[ComputerUse] failed to register:', error);
  }
}

/** For the quit, once it is settled. */
export async function unregisterComputerUse(): Promise<void> {
  for (const hook of [...teardownHooks]) {
    try {
      hook();
    } catch (error) {
      console.error('[ComputerUse] teardown hook failed:', error);
    }
  }
  const former = host;
  host = undefined;
  await former?.stop();
}

/** Returns what takes the callback back. */
export function onComputerUseTeardown(callback: () => void): () => void {
  teardownHooks.add(callback);
  return () => teardownHooks.delete(callback);
}

export async function stopAllComputerAgents(detail: string): Promise<void> {
  await host?.stopAll(detail);
}

export function stopComputerAgent(actorId: string): void {
  host?.stopAgent(actorId);
}

/** After a grant has changed: the language server is to know at once. */
export async function refreshComputerHello(): Promise<void> {
  await host?.registration.refreshHello();
}

function hostOptions(): DesktopHostOptions {
  const env = cuaEnv(process.env, app.isPackaged);
  const inUserData = (name: string) => join(app.getPath('userData'), name);
  clearSavedPause(inUserData('desktop_pause.json'));
  return {
    client: getMainActuatorClient(),
    clientName: 'hub-main',
    helperPath: desktopHelperPath(),
    // It refuses to act on the Hub itself.
    helperArgs: [
      ...['--hub-pid', String(process.pid)],
      ...['--hub-path', join(app.getPath('exe'), '../../..')],
    ],
    helperEnv: helperEnv(process.env, app.isPackaged),
    scriptPath: desktopScriptPath(),
    idleProbe: () => idleHelperProbe.probe(),
    killSwitch: () => killSwitchEngaged(env),
    maxConfinementVersion: () => confinementCap(env),
    actuatorId: persistedActuatorId(inUserData('desktop_endpoint_id')),
    log: (line) => console.log(line),
  };
}

/** Read without any question to the user. The screen's answer stays the same until a relaunch. */
function hubTccGrants(): HelperGrants {
  return {
    accessibility: systemPreferences.isTrustedAccessibilityClient(false),
    screen_recording: systemPreferences.getMediaAccessStatus('screen') === 'granted',
  };
}

function shellHelperProbe(): SurfaceInformation {
  const { id, bounds, scaleFactor } = screen.getPrimaryDisplay();
  const scale = scaleFactor || 1;
  return {
    ok: true,
    ...BUNDLED_HELPER,
    os_version: `macOS ${process.getSystemVersion()}`.trim(),
    geometry: {
      display_id: id,
      width_points: bounds.width,
      height_points: bounds.height,
      width_pixels: Math.round(bounds.width * scale),
      height_pixels: Math.round(bounds.height * scale),
      scale_factor: scale,
    },
    grants: hubTccGrants(),
  };
}
