/** Starts the application: on Electron where it can run, else on the stand-in shell. */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { SHELL_ENTRY, SHELL_ENVIRONMENT, SHELL_NODE_OPTIONS } from '../shell/launch.ts';
import { standinEnvironment } from '../standins/languageServer/environment.ts';
import { buildMain, buildPages } from './build.ts';
import { electronPath, usesElectron } from './electron.js';

const root = join(import.meta.dirname, '..');
const args = process.argv.slice(2);
const onElectron = usesElectron();
const env: NodeJS.ProcessEnv = { ...process.env, ...SHELL_ENVIRONMENT };

if (!env.PARLUNE_LANGUAGE_SERVER_BIN && !env.DEV_URL) {
  Object.assign(env, standinEnvironment());
  console.log('No language server is named in PARLUNE_LANGUAGE_SERVER_BIN: its stand-in serves.');
}
await Promise.all([buildPages(), onElectron && buildMain()]);
console.log(onElectron ? 'Running on Electron.' : 'Running on the stand-in shell.');

const [command, ...before] = onElectron
  ? [electronPath() as string]
  : [process.execPath, ...SHELL_NODE_OPTIONS, SHELL_ENTRY];
const application = spawn(command, [...before, root, ...args], {
  cwd: root,
  env,
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.on(signal, () => application.kill(signal));
application.on('exit', (code) => process.exit(code ?? 1));
