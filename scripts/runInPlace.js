import { spawn } from 'node:child_process';
import { constants } from 'node:os';

const PARENT_CHECK_MS = 200;
/** As early as can be: it may end while the machine is still being set up. */
const parent = process.ppid;

/**
 * Runs a program in place of this one, and ends as it does. It gets the first signal of each kind: a
 * key press reaches every process of a terminal, and npm passes it on as well.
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
  // Before the program runs: a signal between would end this one alone.
  process.on('SIGINT', pass).on('SIGTERM', pass).on('SIGHUP', pass);
  const child = spawn(command, args, { ...options, stdio: 'inherit' });
  if (process.env.npm_lifecycle_event) {
    // The shell between npm and its script dies of a signal, and passes none on.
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
