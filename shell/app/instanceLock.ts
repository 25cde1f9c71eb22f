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
 * Sends the launch in a worker, while the main thread waits. What the system has accepted reaches the first process
 * even if this one ends. The first process may not listen yet, so this tries again.
 */
const SEND_LAUNCH = `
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
const DELIVERY_TIMEOUT_MS = 5_000;
/** Time that a process which no longer listens may take to exit. */
const EXIT_TIMEOUT_MS = 10_000;
const MAX_LAUNCH_BYTES = 1_048_576;

/**
 * Takes the lock of a user-data folder, or sends this launch to the process that has the lock. If that process is
 * quitting, this waits for its end. It is synchronous, since a caller without the lock may exit at once. Returns a
 * function that stops listening for launches. The lock itself lasts as long as the process.
 */
export function takeInstanceLock(
  userData: string,
  launch: Launch,
  onSecondLaunch: (launch: Launch) => void,
): (() => void) | undefined {
  const socketPath = socketPathOf(userData);
  const lockPath = join(userData, 'SingletonLock');
  const owner = `${process.pid}-${Date.now()}`;
  const deadline = Date.now() + EXIT_TIMEOUT_MS;
  try {
    mkdirSync(userData, { recursive: true });
    while (!create(lockPath, owner)) {
      const holder = read(lockPath);
      if (deliver(socketPath, launch)) return undefined;
      if (!isRunning(holder) || Date.now() > deadline) removeStale(lockPath, holder);
    }
  } catch {
    // Electron also returns only that there is no lock.
    return undefined;
  }
  process.on('exit', () => {
    // The lock is removed last, as the next process creates a socket with the same name.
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

/** The path of the socket for launches. It is a hash, since socket paths must be short. */
export function socketPathOf(userData: string): string {
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 24);
  return join(tmpdir(), `hub-${name}.sock`);
}

/** Checks a launch, as any program on this computer can connect. */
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
  const worker = new Worker(SEND_LAUNCH, {
    eval: true,
    execArgv: [],
    workerData: { path, text: JSON.stringify(launch), state },
  });
  Atomics.wait(state, 0, 0, DELIVERY_TIMEOUT_MS);
  worker.unref();
  return state[0] === DELIVERED;
}

/** Removes a lock whose process is gone. If two launches do so at once, neither removes the other's new lock. */
function removeStale(path: string, holder: string | undefined): void {
  const aside = `${path}.${process.pid}`;
  try {
    renameSync(path, aside);
    if (read(aside) !== holder) renameSync(aside, path);
    else rmSync(aside);
  } catch (error) {
    // Another launch has removed it meanwhile.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}
