/**
 * Sets up what this machine lacks, then runs the named script on the project's own Node:
 * `node scripts/setup.js SCRIPT [arguments]`. Runs on whatever Node there is, without packages.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installElectron, usesElectron } from './electron.js';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const modules = join(root, 'node_modules');
const onWindows = process.platform === 'win32';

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

function hasChromium() {
  if (process.env.HUB_CHROMIUM) return true;
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
  const folders = (process.env.PATH || '').split(onWindows ? ';' : ':');
  return folders.some((folder) => names.some((name) => existsSync(join(folder, name))));
}

function installChromium() {
  if (hasChromium()) return;
  const mayInstall = process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
  if (mayInstall) {
    console.log('Installing Chromium…');
    process.env.DEBIAN_FRONTEND = 'noninteractive';
    run('apt-get', ['-qq', 'update']);
    run('apt-get', ['-qq', 'install', '--yes', '--no-install-recommends', 'chromium']);
  }
  if (!hasChromium()) {
    stop('Chromium is missing: install it with your package manager, or name it in HUB_CHROMIUM.');
  }
}

const [script = '', ...args] = process.argv.slice(2);
const node = join(modules, '.bin', onWindows ? 'node.cmd' : 'node');
installPackages();
if (script === 'scripts/start.ts') installElectron(node);
if (script !== 'scripts/start.ts' || !usesElectron()) installChromium();
const { status } = spawnSync(node, ['--disable-warning=ExperimentalWarning', script, ...args], {
  cwd: root,
  stdio: 'inherit',
  shell: onWindows,
});
process.exit(status ?? 1);
