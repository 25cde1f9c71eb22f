import { spawn } from 'node:child_process';
import { constants } from 'node:os';

const PARENT_CHECK_MS = 200;

/**
 * Runs a program in place of this one, and ends as it does. It gets the first signal of each kind: a
 * key press reaches every process of a terminal, and npm passes it on as well.
 * @param {string} command
 * @param {string[]} args
 * @param {import('node:child_process').SpawnOptions} options
 */
export function runInPlace(command, args, options) {
  const child = spawn(command, args, { ...options, stdio: 'inherit' });
  const passed = new Set();
  /** @param {NodeJS.Signals} signal */
  const pass = (signal) => {
    if (!passed.has(signal)) child.kill(signal);
    passed.add(signal);
  };
  process.on('SIGINT', pass).on('SIGTERM', pass).on('SIGHUP', pass);
  if (process.env.npm_lifecycle_event) {
    // The shell between npm and its script dies of a signal, and passes none on.
    const parent = process.ppid;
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
