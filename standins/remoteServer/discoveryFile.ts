import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type DiscoveryRecord, discoveryFileNameFor } from '../../src/remote/bootstrap/protocol.ts';

/** Writes the discovery file, by which connects find the server. It is removed when the server exits. */
export function announceServer(
  appDataDir: string,
  workspaceId: string,
  record: DiscoveryRecord,
): void {
  const folder = join(homedir(), '.ostrel', appDataDir, 'daemon');
  const path = join(folder, discoveryFileNameFor(workspaceId));
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, JSON.stringify(record, null, 2));
  process.on('exit', () => rmSync(path, { force: true }));
}
