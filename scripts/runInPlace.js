import { spawn } from 'node:child_process';
import { constants } from 'node:os';

const PARENT_CHECK_MS = 200;
/** Read at once, since the parent process may end while the machine is still being set up. */
const parent = process.ppid;

/**
 * Runs a program in place of this one, and exits with its exit code. Passes on only the first signal of each kind, as
 * Ctrl+C in a terminal reaches every process, and npm passes the signal on as well.
 * @param {string} command
 * @param {string[]} args
 * @param {import('node:child_process').SpawnOptions} options
 */
export function runInPlace(command, args, options) {
  const passed = new Set();
  /** @param {NodeJS.Signals} signal */
  const pass = (signal) => {
    if (!passed.has(signal)) child.kill(signal);
    passed.add(signal);
  };
  // Set before the program starts, as a signal between would end only this process.
  process.on('SIGINT', pass).on('SIGTERM', pass).on('SIGHUP', pass);
  const child = spawn(command, args, { ...options, stdio: 'inherit' });
  if (process.env.npm_lifecycle_event) {
    // npm runs scripts in a shell. A signal ends that shell, but isn't passed on to this process.
    setInterval(() => process.ppid !== parent && pass('SIGTERM'), PARENT_CHECK_MS);
  }
  child.on('error', ({ message }) => {
    console.error(message);
    process.exit(1);
  });
  child.on('exit', (code, signal) => {
    process.exit(signal ? 128 + constants.signals[signal] : (code ?? 1));
  });
}
