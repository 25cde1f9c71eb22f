import { spawnSync } from 'node:child_process';
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';

/** @type {NodeJS.Signals[]} */
const ENDING_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

/**
 * Installs Debian packages without starting their services: tests start an SSH server of their own, and the package's
 * would open this machine to the network.
 * @param {string[]} packages
 */
export async function installFromSystem(packages, policy = '/usr/sbin/policy-rc.d') {
  const commands = [['update'], ['install', '--yes', '--no-install-recommends', ...packages]];
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  let isStopped = false;
  const stop = () => {
    isStopped = true;
  };
  // Ctrl+C ends the installer by itself. This process must go on, to remove the policy file.
  for (const signal of ENDING_SIGNALS) process.on(signal, stop);
  const forbidsServices = !existsSync(policy);
  if (forbidsServices) writeFileSync(policy, '#!/bin/sh\nexit 101\n', { mode: 0o755 });
  for (const command of commands) {
    if (isStopped) break;
    spawnSync('apt-get', ['-qq', ...command], { env, stdio: 'inherit' });
    // Signals that have arrived meanwhile are handled now. The present turn may end without that.
    for (let turns = 0; turns < 2; turns++) await nextTurn();
  }
  if (forbidsServices) rmSync(policy);
  if (isStopped) process.exit(130);
  for (const signal of ENDING_SIGNALS) process.off(signal, stop);
}
