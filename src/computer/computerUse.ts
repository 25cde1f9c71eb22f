import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app, screen } from 'electron';
import { getMainActuatorClient } from '../actuator/mainClient.ts';
import {
  type DesktopHostHandle,
  type DesktopHostOptions,
  startDesktopHost,
} from '../desktopHost/desktopHost.ts';
import {
  IdleHelperProbe,
  probeHelperOnce,
  type SurfaceInformation,
} from '../desktopHost/helper/helperProbe.ts';
import {
  clearSavedPause,
  confinementCap,
  killSwitchEngaged,
  persistedActuatorId,
} from '../desktopHost/hostConfig.ts';
import type { LivePreview } from '../desktopHost/preview/livePreview.ts';
import type { StorageManager } from '../store/storageManager.ts';
import {
  cuaEnv,
  desktopHelperPath,
  desktopRtcPath,
  desktopScriptPath,
  helperEnv,
  previewEnabled,
  remoteViewEnabled,
} from './environment.ts';
import { hubTccGrants } from './grants.ts';
import { resolveMaxPreviewSlots } from './previewSlots.ts';
import type { PreviewViewers } from './previewViewers.ts';
import { watchScreenLock } from './screenLock.ts';

/** Describes the helper that ships with this version of the application, in case it can't be run. */
const BUNDLED_HELPER = {
  protocol_version: 1,
  helper_version: '0.2.0',
  confinement_version: 3,
  agent_queues: true,
};

interface ComputerUseOptions {
  /** The Hub pages, which are told when agents are at work. */
  viewers: PreviewViewers | undefined;
  store: Pick<StorageManager, 'getItemsSync'>;
}

let host: DesktopHostHandle | undefined;
let unwatchScreenLock = () => {};
let isSidecarMissing = false;

const idleHelperProbe = new IdleHelperProbe({
  probeOnce: () => probeHelperOnce(desktopHelperPath(), helperEnv(process.env, app.isPackaged)),
  hubGrants: hubTccGrants,
  fallback: shellHelperProbe,
});

/** Lets the language server's agents use this Mac. Never throws: the application goes on without it. */
export function registerComputerUse(options: ComputerUseOptions): void {
  if (process.platform !== 'darwin' || host) return;
  try {
    const running = startDesktopHost(hostOptions(options));
    host = running;
    unwatchScreenLock = watchScreenLock((isLocked) => running.setScreenLocked(isLocked));
  } catch (error) {
    console.error('[ComputerUse] failed to register:', error);
  }
}

/** Stops computer use when the application quits. */
export async function unregisterComputerUse(): Promise<void> {
  const former = host;
  host = undefined;
  unwatchScreenLock();
  await former?.stop();
}

/** The video streams of the agents' windows, if Hub pages may watch them. */
export const computerPreview = (): LivePreview | undefined => host?.preview;

/** Whether agents can't be watched only because the program that sends the video isn't installed. */
export const previewSidecarMissing = (): boolean => isSidecarMissing;

export async function stopAllComputerAgents(detail: string): Promise<void> {
  await host?.stopAll(detail);
}

export function stopComputerAgent(actorId: string): void {
  host?.stopAgent(actorId);
}

/** Tells the language server at once if a grant of macOS has changed. */
export async function refreshComputerHello(): Promise<void> {
  await host?.registration?.refreshHello();
}

function hostOptions({ viewers, store }: ComputerUseOptions): DesktopHostOptions {
  const env = cuaEnv(process.env, app.isPackaged);
  const inUserData = (name: string) => join(app.getPath('userData'), name);
  clearSavedPause(inUserData('desktop_pause.json'));
  const preview = previewOptions(env, store);
  return {
    client: getMainActuatorClient(),
    clientName: 'hub-main',
    helperPath: desktopHelperPath(),
    // By these the helper knows the Hub, on which no agent may act.
    helperArgs: [
      '--hub-pid',
      String(process.pid),
      '--hub-path',
      join(app.getPath('exe'), '../../..'),
    ],
    helperEnv: helperEnv(process.env, app.isPackaged),
    scriptPath: desktopScriptPath(),
    idleProbe: () => idleHelperProbe.probe(),
    killSwitch: () => killSwitchEngaged(env),
    maxConfinementVersion: () => confinementCap(env),
    actuatorId: persistedActuatorId(inUserData('desktop_endpoint_id')),
    preview,
    ...(preview &&
      remoteViewEnabled(env) && {
        remoteView: {
          desktopLabel: app.getName(),
          pairingFile: inUserData('desktop_view_pairings.json'),
        },
      }),
    onState({ agentActive, paused, agents }) {
      viewers?.setActive(agentActive && !paused);
      viewers?.setActiveAgents(
        agents.filter(({ stopped }) => !stopped).map(({ actor }) => actor.id),
      );
    },
    log: (line) => console.log(line),
  };
}

function previewOptions(
  env: NodeJS.ProcessEnv,
  store: ComputerUseOptions['store'],
): DesktopHostOptions['preview'] {
  if (!previewEnabled(env)) return undefined;
  const rtcPath = desktopRtcPath(env);
  isSidecarMissing = !existsSync(rtcPath);
  if (isSidecarMissing) {
    const hint = 'put it there, or name it in VMR_DESKTOP_RTC';
    console.warn(
      `[ComputerUse] live preview unavailable: no vmr-desktop-rtc at ${rtcPath} (${hint})`,
    );
    return undefined;
  }
  const maxSlots = resolveMaxPreviewSlots(store.getItemsSync(), process.env, app.isPackaged);
  return { rtcPath, maxSlots };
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
