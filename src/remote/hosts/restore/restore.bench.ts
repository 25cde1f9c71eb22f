/*
 * Runs the Hub twice, each time on a temporary profile of its own, first with no saved SSH windows
 * and then with twenty, and prints one line per run to compare.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Hub } from '../../../../test/hub.ts';

const WINDOWS = 20;

/** Measures the start-up to the first page, with and without SSH windows to reopen whose hosts don't answer. */
export async function bench(): Promise<void> {
  for (const count of [0, WINDOWS]) {
    const userData = mkdtempSync(join(tmpdir(), 'restore-'));
    const windows = Array.from({ length: count }, (_, number) => ({ host: `box${number}` }));
    const ssh = join(userData, 'ssh');
    writeFileSync(join(userData, 'ssh_windows.json'), JSON.stringify({ version: 1, windows }));
    // With `exec`, the sleep replaces the shell, so ending this process leaves no orphaned sleep
    // behind.
    writeFileSync(ssh, '#!/bin/sh\nexec sleep 60\n', { mode: 0o755 });
    const hub = await Hub.start({ userData, env: { VELMORA_SSH_BIN: ssh } });
    const { all } = await hub.ask('startupPhases');
    // The local window counts too, so the second run waits for 21.
    await hub.until('all windows', async () => (await hub.ask('windows')).length === count + 1);
    console.log(`  ${String(count).padStart(2)} windows ${all.toFixed(0).padStart(15)} ms`);
    await hub.quit();
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  }
}
