import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

export interface Launch {
  argv: string[];
  workingDirectory: string;
}

/**
 * Runs beside the main thread, which sleeps meanwhile. Text that the system has taken reaches the
 * first process even when this one has ended. A lock this young may not listen yet: try again.
 */
const SEND = `
const { workerData: { path, text, state } } = require('node:worker_threads');
const done = (result) => { Atomics.store(state, 0, result); Atomics.notify(state, 0); };
const attempt = (left) => {
  const socket = require('node:net').connect(path);
  socket.on('finish', () => done(1)).on('error', () => {
    if (left) setTimeout(attempt, 40, left - 1);
    else done(2);
  });
  socket.end(text);
};
attempt(5);
`;
const DELIVERED = 1;
const ANSWER_LIMIT_MS = 5_000;
/** How long a process that doesn't listen any more may take to end. */
const ENDING_LIMIT_MS = 10_000;
const MAX_LAUNCH_BYTES = 1_048_576;

/**
 * Takes the lock of a user-data folder, or hands this launch to the process that holds it. While
 * that one is ending, this waits for its end. Synchronous: whoever loses may exit at once. Returns
 * the end of listening; the lock itself lasts as long as the process.
 */
export function takeInstanceLock(
  userData: string,
  launch: Launch,
  onSecondLaunch: (launch: Launch) => void,
): (() => void) | undefined {
  const socketPath = socketPathOf(userData);
  const lockPath = join(userData, 'SingletonLock');
  const owner = `${process.pid}-${Date.now()}`;
  const patience = Date.now() + ENDING_LIMIT_MS;
  try {
    mkdirSync(userData, { recursive: true });
    while (!create(lockPath, owner)) {
      const holder = read(lockPath);
      if (deliver(socketPath, launch)) return undefined;
      if (!isRunning(holder) || Date.now() > patience) removeStale(lockPath, holder);
    }
  } catch {
    // Electron too says only that it has no lock.
    return undefined;
  }
  process.on('exit', () => {
    // The lock last: the next process has a socket of the same name.
    for (const path of [socketPath, lockPath]) rmSync(path, { force: true });
  });
  rmSync(socketPath, { force: true });
  const server = createServer((socket) => {
    let text = '';
    socket.setEncoding('utf8').on('error', () => {});
    socket.on('data', (chunk) => {
      text += chunk;
      if (text.length > MAX_LAUNCH_BYTES) socket.destroy();
    });
    socket.on('end', () => {
      const second = parseLaunch(text);
      if (second) onSecondLaunch(second);
    });
  });
  server.listen(socketPath).unref();
  return () => server.close();
}

/** Socket paths must be short, and a user-data folder can lie anywhere. */
export function socketPathOf(userData: string): string {
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 24);
  return join(tmpdir(), `hub-${name}.sock`);
}

/** Anybody on this machine may connect, also with nothing to say. */
function parseLaunch(text: string): Launch | undefined {
  try {
    const { argv, workingDirectory } = JSON.parse(text);
    return Array.isArray(argv) ? { argv: argv.map(String), workingDirectory } : undefined;
  } catch {
    return undefined;
  }
}

function isRunning(holder: string | undefined): boolean {
  try {
    return process.kill(Number.parseInt(holder ?? '', 10), 0);
  } catch {
    return false;
  }
}

function create(path: string, owner: string): boolean {
  try {
    writeFileSync(path, owner, { flag: 'wx' });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}

function read(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}

function deliver(path: string, launch: Launch): boolean {
  const state = new Int32Array(new SharedArrayBuffer(4));
  const worker = new Worker(SEND, {
    eval: true,
    execArgv: [],
    workerData: { path, text: JSON.stringify(launch), state },
  });
  Atomics.wait(state, 0, 0, ANSWER_LIMIT_MS);
  worker.unref();
  return state[0] === DELIVERED;
}

/** Two launches may find the same dead lock: only one of them removes that very lock. */
function removeStale(path: string, holder: string | undefined): void {
  const aside = `${path}.${process.pid}`;
  try {
    renameSync(path, aside);
    if (read(aside) !== holder) renameSync(aside, path);
    else rmSync(aside);
  } catch (error) {
    // Another launch may have been faster.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}
