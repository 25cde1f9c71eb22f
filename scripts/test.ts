/** Checks types, style and all tests. */
import { spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import { SAFE_EXIT, SHELL_ENVIRONMENT } from '../shell/launch.ts';
import { buildPages } from './build.ts';

const TESTS = [
  '--disable-warning=ExperimentalWarning',
  SAFE_EXIT,
  '--import',
  './shell/register.ts',
  '--test',
  '--test-timeout=120000',
  // Without this, a server that a failed test has left open would keep the test's process alive.
  '--test-force-exit',
  ...process.argv.slice(2),
];

/** Limit of a whole run. Node names the tests that were still running then. */
const MAX_RUN_MS = 30 * 60_000;

function run(command: string, args: string[], advice = ''): void {
  const { status } = spawnSync(command, args, { stdio: 'inherit', timeout: MAX_RUN_MS });
  if (status === 0) return;
  if (advice) console.error(advice);
  process.exit(status ?? 1);
}

run('npm', ['run', '--silent', 'check'], 'If it is only the style: npm run format');
await buildPages();
process.env.HUB_PAGES_BUILT = '1';
// An absolute path, as some tests start programs in other folders.
process.env.NODE_COMPILE_CACHE = resolve(SHELL_ENVIRONMENT.NODE_COMPILE_CACHE);
const patterns = process.argv.length > 2 ? [] : ['{src,shell,standins,test}/**/*.test.ts'];
run(process.execPath, [...TESTS, ...patterns]);
