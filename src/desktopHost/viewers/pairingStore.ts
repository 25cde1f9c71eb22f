import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';

const DEVICE_ID = /^[\da-f]{64}$/;

interface PairedDevice {
  deviceId: string;
  label: string;
  pairedAtMs: number;
}

/**
 * The devices that the user has paired, in a private file. Every call reads the file anew and replaces it
 * synchronously, so that no change gets lost.
 */
export class PairingStore {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  list(): PairedDevice[] {
    try {
      return this.#read();
    } catch {
      return [];
    }
  }

  isPaired(deviceId: string): boolean {
    return this.list().some((device) => device.deviceId === deviceId);
  }

  pair(deviceId: string, label: string): void {
    const others = this.#read().filter((device) => device.deviceId !== deviceId);
    this.#write([...others, { deviceId, label, pairedAtMs: Date.now() }]);
  }

  /** Returns whether the device was there. */
  revoke(deviceId: string): boolean {
    const devices = this.#read();
    const others = devices.filter((device) => device.deviceId !== deviceId);
    if (others.length === devices.length) return false;
    this.#write(others);
    return true;
  }

  /** Throws if the file exists but can't be read: replacing it would lose its devices. */
  #read(): PairedDevice[] {
    try {
      return parseDevices(readFileSync(this.#path, 'utf8'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
      throw error;
    }
  }

  #write(devices: readonly PairedDevice[]): void {
    const folder = dirname(this.#path);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const name = `.${basename(this.#path)}.${process.pid}.${randomBytes(4).toString('hex')}.tmp`;
    const copy = join(folder, name);
    try {
      const text = JSON.stringify({ devices }, null, 2);
      writeFileSync(copy, text, { mode: 0o600, flag: 'wx', flush: true });
      // The umask may have removed some of these rights.
      chmodSync(copy, 0o600);
      renameSync(copy, this.#path);
    } finally {
      rmSync(copy, { force: true });
    }
  }
}

/** What isn't a list of devices counts as none, and what isn't a device is left out. */
function parseDevices(text: string): PairedDevice[] {
  const file = parseJson(text);
  const devices: unknown[] = isRecord(file) && Array.isArray(file.devices) ? file.devices : [];
  return devices.filter(isDevice);
}

const isDevice = (entry: unknown): entry is PairedDevice =>
  isRecord(entry) && typeof entry.deviceId === 'string' && DEVICE_ID.test(entry.deviceId);
