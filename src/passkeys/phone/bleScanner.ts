import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { join } from 'node:path';
import { whySpawnFailed } from '../../util/childProcesses.ts';
import { type CableEid, decryptCableEid } from './cableEid.ts';

const MAX_LINE = 1024;

interface AppFolders {
  isPackaged: boolean;
  resourcesPath: string;
  appPath?: string;
}

/** The path of the native helper that listens for Bluetooth adverts. */
export function resolveCableBleScannerBinaryPath(folders: AppFolders): string {
  const { isPackaged, resourcesPath, appPath = process.cwd() } = folders;
  return join(isPackaged ? resourcesPath : appPath, 'bin', 'cable_ble_scanner');
}

export function isCableBleScannerAvailable(
  binaryPath: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (platform !== 'darwin') return false;
  try {
    accessSync(binaryPath, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Resolves with the first advert that belongs to this key. Rejects if the scanner fails or ends before that. */
export async function readAdvert(
  scanner: ChildProcessWithoutNullStreams,
  eidKey: Uint8Array,
): Promise<CableEid> {
  if (scanner.pid === undefined) throw await whySpawnFailed(scanner);
  const { promise, resolve, reject } = Promise.withResolvers<CableEid>();
  const readLine = (line: string) => {
    if (line.startsWith('ERROR:')) {
      const reason = line.slice('ERROR:'.length);
      reject(new Error(`[NotAllowedError] Bluetooth scanner error (${reason})`));
    }
    const serviceData = /^EID:([0-9A-Fa-f]{40,})$/.exec(line)?.[1];
    const eid = serviceData && decryptCableEid(Buffer.from(serviceData, 'hex'), eidKey);
    if (eid) resolve(eid);
  };
  let rest = '';
  scanner.stdout.setEncoding('utf8').on('data', (text: string) => {
    const lines = (rest + text).split('\n');
    // Valid lines are shorter.
    rest = lines.pop()!.slice(0, MAX_LINE);
    for (const line of lines) readLine(line.trim());
  });
  // An unread pipe would fill up and block the scanner.
  scanner.stderr.resume();
  scanner.on('error', reject);
  // Not "exit", after which the last line may still arrive.
  scanner.on('close', (code) => {
    reject(new Error(`[NotAllowedError] Bluetooth scanner exited unexpectedly (code ${code})`));
  });
  return promise;
}
