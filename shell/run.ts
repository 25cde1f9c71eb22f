/**
 * Starts the application in a folder on the stand-in shell:
 * `node --import ./shell/register.ts shell/run.ts FOLDER [switches]`.
 */
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { readSwitches, switches } from './app/commandLine.ts';
import { pathOf, type Run, run } from './app/runFacts.ts';
import { EarlyEngine } from './engine/earlyEngine.ts';
import { SHELL_ENVIRONMENT } from './launch.ts';
import { startupMark } from './startup.ts';
import { later, state } from './state.ts';

/** What a test may choose for a run, beside the switches. */
export interface RunSettings extends Partial<Run> {
  platform?: NodeJS.Platform;
  systemVersion?: string;
  resourcesPath?: string;
  /** The application's first module: its source, unless the build for Electron is to be tried. */
  main?: string;
}

/** What a run tells its test at the end. */
export interface Ending {
  leftovers: string[];
  errorBoxes: typeof errorBoxes;
  relaunchArgs?: string[];
}

const [, , folder = '.', ...args] = process.argv;
const appPath = resolve(folder);
const settings: RunSettings = JSON.parse(process.env.HUB_SHELL_RUN ?? '{}');
delete process.env.HUB_SHELL_RUN;
// Meant for this process alone: programs that the application starts would leave files where they work.
delete process.env.NODE_COMPILE_CACHE;

const manifest = JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8'));
const {
  platform = process.platform,
  systemVersion = '15.1',
  resourcesPath = join(appPath, 'resources'),
  main = 'src/core/main.ts',
  ...chosen
} = settings;
Object.assign(run, { appPath, name: manifest.productName, version: manifest.version }, chosen);
readSwitches(args);
const engineOptions = () => ({ userData: pathOf('userData'), screen: run.screen, switches });
// All else loads while Chromium starts.
const early = await EarlyEngine.begin(`${appPath} ${main}`, engineOptions());
const { app, quitOnSignals } = await import('./app/app.ts');
const { webContents } = await import('./contents/contents.ts');
const { errorBoxes, openBoxes } = await import('./system/dialog.ts');
const { listenToDriver, tellDriver } = await import('./testing/driver.ts');

process.argv = [process.execPath, appPath, ...args];
Object.defineProperty(process, 'platform', { value: platform });
Object.assign(process, {
  type: 'browser',
  defaultApp: !app.isPackaged,
  resourcesPath,
  getSystemVersion: () => systemVersion,
});
Object.defineProperty(process.versions, 'electron', { value: '45.8.3', enumerable: true });

/** Told now: a test that is gone has no channel any more. */
const isTest = process.connected === true;
quitOnSignals();
listenToDriver();

state.isStarting = true;
await import(pathToFileURL(join(appPath, main)).href);

startupMark('process');

let isEnding = false;
/** A run that breaks down sooner isn't followed by another. */
const SHORTEST_RUN_S = 10;

// The application's first turn is over: switches and schemes are as it wants them.
later(async () => {
  state.engine = await early.finish(engineOptions());
  state.isStarting = false;
  void state.engine.ended.then(() => {
    if (isEnding) return;
    console.error('Chromium has ended, and with it all pages: the application starts again.');
    app.relaunch();
    end(1, ['nothing of Chromium']);
  });
  app.start(finish);
});

async function finish(code: number): Promise<void> {
  isEnding = true;
  const leftovers = [
    ...(await afterAMoment(openPages)),
    ...openBoxes.map(({ options }) => `open box "${options.message}"`),
    ...(await afterAMoment(liveChildren)),
    ...state.faults,
  ];
  await state.engine?.close();
  end(code, leftovers);
}

function end(code: number, leftovers: string[]): void {
  const { relaunchArgs } = app;
  const ending: Ending = { leftovers, errorBoxes, relaunchArgs };
  // What breaks down at once would do so for ever.
  const isLasting = code === 0 || process.uptime() > SHORTEST_RUN_S;
  if (relaunchArgs && isLasting && !isTest) startAgain(relaunchArgs);
  // The process may only end once the message has left it.
  tellDriver({ ending }, () => process.exit(code));
}

/** The next run waits for the lock, which this one holds to its end. */
function startAgain(args: string[]): void {
  const script = import.meta.filename;
  spawn(process.execPath, [...process.execArgv, script, ...args], {
    env: { ...process.env, ...SHELL_ENVIRONMENT },
    detached: true,
    stdio: 'inherit',
  }).unref();
}

/** What is still there a moment after all should have ended: a quick quit overtakes what is closing. */
async function afterAMoment(list: () => string[]): Promise<string[]> {
  let left = list();
  for (let patience = 100; left.length > 0 && patience > 0; patience--) {
    await setTimeout(50);
    left = list();
  }
  return left;
}

const openPages = () =>
  webContents.getAllWebContents().map((contents) => `open page ${contents.getURL()}`);

function liveChildren(): string[] {
  try {
    return readdirSync('/proc/self/task')
      .flatMap((task) => readFileSync(`/proc/self/task/${task}/children`, 'utf8').split(' '))
      .filter((pid) => pid && Number(pid) !== state.engine?.pid)
      .map((pid) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim())
      .filter(Boolean)
      .map((command) => `live child ${command}`);
  } catch {
    // No such files on this system, or a child that ended meanwhile.
    return [];
  }
}
