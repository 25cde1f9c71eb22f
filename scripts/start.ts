/** Starts the application, on Electron if possible, else on the stand-in shell. */
import { join } from 'node:path';
import { stop } from 'esbuild';
import { SHELL_ENTRY, SHELL_ENVIRONMENT, SHELL_NODE_OPTIONS } from '../shell/launch.ts';
import { surviveClosedOutput } from '../src/core/terminal.ts';
import { standinEnvironment } from '../standins/languageServer/environment.ts';
import { buildMain, buildPages } from './build.ts';
import { electronPath, electronSwitches, usesElectron } from './electron.js';
import { runInPlace } from './runInPlace.js';

surviveClosedOutput();
const root = join(import.meta.dirname, '..');
const args = process.argv.slice(2);
const onElectron = usesElectron();
const env: NodeJS.ProcessEnv = { ...process.env, ...(!onElectron && SHELL_ENVIRONMENT) };

if (!env.PARLUNE_LANGUAGE_SERVER_BIN) {
  Object.assign(env, standinEnvironment());
  // With a `DEV_URL`, the application only asks the server for its version.
  if (!env.DEV_URL)
    console.log(
      'PARLUNE_LANGUAGE_SERVER_BIN is not set, so a small stand-in for the language server is used.',
    );
}
await Promise.all([buildPages(), onElectron && buildMain()]);
// Ends esbuild's process, which would run as long as the application.
await stop();
console.log(
  onElectron
    ? 'Running on Electron.'
    : 'Running on the stand-in for Electron. Its pages are real, but no window shows on the screen.',
);
const switches = onElectron ? electronSwitches() : [];
if (switches.includes('--no-sandbox')) {
  console.log('Pages run without a sandbox, as this system doesn’t allow one.');
}
const [command, ...before] = onElectron
  ? [electronPath() as string]
  : [process.execPath, ...SHELL_NODE_OPTIONS, SHELL_ENTRY];
// As for Electron, the first argument is the application's folder.
runInPlace(command, [...before, root, ...switches, ...args], { cwd: root, env });
