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

/**
 * Takes the lock of a user-data folder, or hands this launch to the process that holds it.
 * Synchronous: whoever loses may exit at once.
 */
export function takeInstanceLock(
  userData: string,
  launch: Launch,
  onSecondLaunch: (launch: Launch) => void,
): (() => void) | undefined {
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 24);
  // Socket paths must be short, and a user-data folder can lie anywhere.
  const socketPath = join(tmpdir(), `hub-${name}.sock`);
  const lockPath = join(userData, 'SingletonLock');
  mkdirSync(userData, { recursive: true });
  const owner = `${process.pid}-${Date.now()}`;
  while (!create(lockPath, owner)) {
    const holder = read(lockPath);
    if (deliver(socketPath, launch)) return undefined;
    removeStale(lockPath, holder);
  }
  rmSync(socketPath, { force: true });
  const server = createServer((socket) => {
    const chunks: Buffer[] = [];
    socket.on('error', () => {}).on('data', (chunk) => chunks.push(chunk));
    socket.on('end', () => {
      onSecondLaunch(JSON.parse(Buffer.concat(chunks).toString()));
    });
  });
  server.listen(socketPath).unref();
  return () => {
    server.close();
    rmSync(lockPath, { force: true });
  };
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
  } catch {
    // Another launch was faster.
  }
}
