/**
 * Installs what is missing on this machine, then runs a script with the project's own version of Node:
 * `node scripts/setup.js SCRIPT [arguments]`. Any installed Node can run this file, and it needs no packages.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installElectron, usesElectron } from './electron.js';
import { runInPlace } from './runInPlace.js';
import { installFromSystem } from './systemPackages.js';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const modules = join(root, 'node_modules');
const onWindows = process.platform === 'win32';
// Git for Windows contains OpenSSL, but not in a folder of PATH.
if (onWindows) process.env.PATH += `;${process.env.ProgramFiles}\\Git\\usr\\bin`;

/** @param {string} command @param {string[]} args */
const run = (command, args) =>
  spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: onWindows }).status === 0;

/** @param {string} sentence @returns {never} */
function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}

function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'));
  const wanted = createHash('sha256').update(lock).digest('hex');
  const stamp = join(modules, '.installed');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;
  console.log('Installing the packages…');
  if (!run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'])) {
    stop('The packages could not be installed: see the messages of npm above.');
  }
  writeFileSync(stamp, wanted);
}

/** Programs that the application needs, with the Debian packages that contain them. */
const TOOLS = { openssl: ['openssl'] };
const TEST_TOOLS = {
  ...TOOLS,
  curl: ['curl'],
  wget: ['wget'],
  cc: ['gcc', 'libc6-dev'],
  sshd: ['openssh-server'],
  dash: ['dash'],
  mksh: ['mksh'],
  busybox: ['busybox'],
  pkill: ['procps'],
  zsh: ['zsh'],
  tcsh: ['tcsh'],
  shellcheck: ['shellcheck'],
};
const CHROMIUM_NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** @param {string} name */
function isInstalled(name) {
  const folders = (process.env.PATH || '').split(onWindows ? ';' : ':');
  const file = onWindows ? `${name}.exe` : name;
  return [...folders, '/usr/sbin'].some((folder) => existsSync(join(folder, file)));
}

const hasChromium = () => process.env.HUB_CHROMIUM || CHROMIUM_NAMES.some(isInstalled);

/** @param {boolean} needsChromium @param {Record<string, string[]>} tools */
async function installPrograms(needsChromium, tools) {
  const { HUB_CHROMIUM } = process.env;
  if (needsChromium && HUB_CHROMIUM && !existsSync(HUB_CHROMIUM)) {
    stop(`HUB_CHROMIUM names a file that doesn't exist: ${HUB_CHROMIUM}`);
  }
  const missing = () => Object.keys(tools).filter((name) => !isInstalled(name));
  const packages = missing().flatMap((name) => tools[name] ?? []);
  if (needsChromium && !hasChromium()) packages.push('chromium');
  const mayInstall = process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
  if (packages.length > 0 && mayInstall) {
    console.log(`Installing ${packages.join(', ')}…`);
    await installFromSystem(packages);
  }
  if (needsChromium && !hasChromium()) {
    stop('Chromium is missing: install it with your package manager, or name it in HUB_CHROMIUM.');
  }
  if (missing().length > 0) {
    console.warn(
      `These programs are missing, and what needs them won’t work: ${missing().join(', ')}`,
    );
  }
}

const [script = '', ...args] = process.argv.slice(2);
// The program itself, as `node_modules/.bin` has only a shell script on Windows, which fails for paths with spaces.
const node = join(modules, 'node', 'bin', onWindows ? 'node.exe' : 'node');
installPackages();
const isStart = script === 'scripts/start.ts';
if (isStart) installElectron(node);
await installPrograms(!isStart || !usesElectron(), isStart ? TOOLS : TEST_TOOLS);
runInPlace(node, ['--disable-warning=ExperimentalWarning', script, ...args], { cwd: root });
