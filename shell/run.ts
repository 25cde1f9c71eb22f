/**
 * Starts the application in a folder on the stand-in shell:
 * `node --import ./shell/register.ts shell/run.ts FOLDER [switches]`.
 */
import { spawn } from 'node:child_process';
import { globSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { readSwitches, switches } from './app/commandLine.ts';
import { pathOf, type Run, run } from './app/runFacts.ts';
import { EarlyEngine } from './engine/earlyEngine.ts';
import { SHELL_ENVIRONMENT } from './launch.ts';
import { startupMark } from './startup.ts';
import { later, state } from './state.ts';

/** Settings of a run that a test may choose, beside the switches. */
export interface RunSettings extends Partial<Run> {
  platform?: NodeJS.Platform;
  systemVersion?: string;
  resourcesPath?: string;
  /** The application's entry point. By default its source, not the bundle for Electron. */
  main?: string;
}

/** The run's last message to its test. */
export interface Ending {
  leftovers: string[];
  errorBoxes: typeof errorBoxes;
  relaunchArgs?: string[];
}

const [, , folder = '.', ...args] = process.argv;
const appPath = resolve(folder);
const settings: RunSettings = JSON.parse(process.env.HUB_SHELL_RUN ?? '{}');
delete process.env.HUB_SHELL_RUN;
// Programs that the application starts must not write cache files into their working folder.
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
// The other modules load while Chromium starts.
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

/** Checked now, since the channel closes when the test ends. */
const isTest = process.connected === true;
quitOnSignals();
listenToDriver();

state.isStarting = true;
await import(pathToFileURL(join(appPath, main)).href);

startupMark('process');

let isEnding = false;
/** If a run fails sooner, the application isn't started again. */
const SHORTEST_RUN_S = 10;

// By now the application has set its switches and declared its schemes.
later(async () => {
  state.engine = await early.finish(engineOptions());
  state.isStarting = false;
  void state.engine.ended.then(() => {
    if (isEnding) return;
    console.error('Chromium has ended, and with it all pages: the application starts again.');
    app.relaunch();
    end(1, ['a crash of Chromium']);
  });
  app.start(finish);
});

async function finish(code: number): Promise<void> {
  isEnding = true;
  const leftovers = [
    ...(await leftAfter(20, openPages)),
    ...openBoxes.map(({ options }) => `open box "${options.message}"`),
    ...(await leftAfter(5, liveChildren)),
    ...state.faults,
  ];
  await state.engine?.close();
  end(code, leftovers);
}

function end(code: number, leftovers: string[]): void {
  const { relaunchArgs } = app;
  const ending: Ending = { leftovers, errorBoxes, relaunchArgs };
  // An application that fails at once would be started again for ever.
  const isLasting = code === 0 || process.uptime() > SHORTEST_RUN_S;
  if (relaunchArgs && isLasting && !isTest) startAgain(relaunchArgs);
  // Exits once the message has been sent.
  tellDriver({ ending }, () => process.exit(code));
}

/** Starts the next run, which waits until this one has released the instance lock. */
function startAgain(args: string[]): void {
  const script = import.meta.filename;
  spawn(process.execPath, [...process.execArgv, script, ...args], {
    env: { ...process.env, ...SHELL_ENVIRONMENT },
    detached: true,
    stdio: 'inherit',
  }).unref();
}

/** What is left after this number of seconds. After a quick quit, pages and processes may still be closing. */
async function leftAfter(seconds: number, list: () => string[]): Promise<string[]> {
  let left = list();
  for (let patience = 20 * seconds; left.length > 0 && patience > 0; patience--) {
    await setTimeout(50);
    left = list();
  }
  return left;
}

const openPages = () =>
  webContents.getAllWebContents().map((contents) => `open page ${contents.getURL()}`);

function liveChildren(): string[] {
  return globSync('/proc/self/task/*/children')
    .flatMap((file) => readProcessFile(file).split(' '))
    .filter((pid) => pid && Number(pid) !== state.engine?.pid)
    .map((pid) => readProcessFile(`/proc/${pid}/cmdline`).replaceAll('\0', ' ').trim())
    .filter(Boolean)
    .map((command) => `live child ${command}`);
}

/** Empty if the process or thread has just ended. */
function readProcessFile(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
