/**
 * Serves a Mac's desktop to a language server without the Hub: `node src/desktopHost/headless.ts`. Its settings
 * come from environment variables.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import { createNodeActuatorClient } from '../actuator/nodeClient.ts';
import { atMostPerSecond } from '../util/rateLimits.ts';
import { within } from '../util/within.ts';
import { startDesktopHost } from './desktopHost.ts';
import { clearSavedPause, persistedActuatorId } from './hostConfig.ts';
import { clampVideoSlots } from './viewers/viewerProtocol.ts';

const CLIENT_NAME = 'desktop-host';
const STOP_LIMIT_MS = 10_000;
const KEEP_ALIVE_MS = 60_000;
/** Remote devices can send any number of requests that are logged. */
const MAX_LOG_LINES_PER_SECOND = 200;
const PROGRAM_DIR = join(import.meta.dirname, '../../bin');

interface HeadlessConfig {
  /** Port of the language server. */
  port: number;
  /** The language server's admin token. */
  csrf: string;
  helperPath: string;
  scriptPath: string;
  rtcPath: string;
  stateDir: string;
  /** Whether remote devices may watch the agents. */
  remoteView: boolean;
  /** Whether the agents' windows are streamed at all. */
  preview: boolean;
  previewSlots: number;
}

/** The settings, or why there can be no host. */
function headlessConfig(env = process.env): HeadlessConfig | string {
  const port = Number(env.VMR_LS_PORT);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) {
    return 'VMR_LS_PORT must be the language server port';
  }
  if (!env.VMR_LS_CSRF) return 'VMR_LS_CSRF must be the language server CSRF token';
  if (process.platform !== 'darwin') return 'macOS only';
  const remoteView = env.VMR_DESKTOP_REMOTE_VIEW === '1';
  return {
    port,
    csrf: env.VMR_LS_CSRF,
    helperPath: env.VMR_DESKTOP_HELPER || join(PROGRAM_DIR, 'vmr-desktop-helper'),
    scriptPath: env.VMR_DESKTOP_SCRIPT || join(PROGRAM_DIR, 'vmr-desktop-script'),
    rtcPath: env.VMR_DESKTOP_RTC || join(PROGRAM_DIR, 'vmr-desktop-rtc'),
    stateDir: env.VMR_DESKTOP_HOST_DIR || join(homedir(), '.vmr-desktop-host'),
    remoteView,
    preview: remoteView || env.VMR_DESKTOP_PREVIEW === '1',
    previewSlots: clampVideoSlots(env.VMR_MAX_PREVIEW_SLOTS),
  };
}

/** Starts the host. Returns the function that stops it. */
function runHeadless(config: HeadlessConfig): () => Promise<void> {
  const { port, csrf, helperPath, scriptPath, rtcPath, stateDir } = config;
  mkdirSync(stateDir, { recursive: true, mode: 0o700 });
  const { client, transports } = createNodeActuatorClient({
    clientName: CLIENT_NAME,
    clientVersion: '0.0.0',
    connection: () => ({ port, csrf }),
  });
  clearSavedPause(join(stateDir, 'desktop_pause.json'));
  const mayLog = atMostPerSecond(MAX_LOG_LINES_PER_SECOND);
  const host = startDesktopHost({
    client,
    clientName: CLIENT_NAME,
    helperPath,
    ...(existsSync(scriptPath) && { scriptPath }),
    actuatorId: persistedActuatorId(join(stateDir, 'desktop_endpoint_id')),
    ...(config.preview && { preview: { rtcPath, maxSlots: config.previewSlots } }),
    ...(config.remoteView && {
      remoteView: {
        desktopLabel: hostname(),
        pairingFile: join(stateDir, 'desktop_view_pairings.json'),
      },
    }),
    log(line) {
      if (mayLog()) console.log(line);
    },
  });
  client.start();
  return async () => {
    try {
      await host.stop();
      await client.stop();
    } finally {
      transports.close();
    }
  };
}

function main(): void {
  const config = headlessConfig();
  if (typeof config === 'string') {
    console.error(`[DesktopHost] ${config}`);
    process.exitCode = 2;
    return;
  }
  // The program that reads this log may end first, which must not end the host.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  const stop = runHeadless(config);
  // Keeps the process alive while the kill switch is on or no server answers.
  setInterval(() => {}, KEEP_ALIVE_MS);
  let isStopping = false;
  const quit = () => {
    if (isStopping) return;
    isStopping = true;
    // The helper may take minutes to end an action.
    void within(STOP_LIMIT_MS, stop()).finally(() => process.exit(0));
  };
  process.on('SIGINT', quit).on('SIGTERM', quit);
}

if (import.meta.main) main();
