/*
 * Checks the order in which `resolveStartupWslDistro` consults its sources, with a saved state in
 * a temporary folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { switches } from '../../shell/testing/index.ts';
import { resolveStartupWslDistro } from './wslStart.ts';

test('the WSL distribution is that of the switch, else of the variable, else the saved one', (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'wsl-start-'));
  t.after(() => rmSync(userData, { recursive: true }));
  writeFileSync(join(userData, 'wsl_state.json'), '{"distro":"Stored"}');
  // The second row shows that an empty switch still wins over the variable, while in the fourth an
  // empty variable gives way to the saved name.
  const cases: [args: [string, string][], variable: string, NodeJS.Platform, expected: string][] = [
    [[['wsl-distro', 'Asked']], 'Variable', 'win32', 'Asked'],
    [[['wsl-distro', '']], 'Variable', 'win32', ''],
    [[], 'Variable', 'win32', 'Variable'],
    [[], '', 'win32', 'Stored'],
    [[['wsl-distro', 'Asked']], 'Variable', 'linux', ''],
  ];
  for (const [args, VELMORA_WSL_DISTRO, platform, expected] of cases) {
    // The rows share the switches, so one left by the second row would decide the third.
    switches.clear();
    for (const [name, value] of [['user-data-dir', userData] as const, ...args]) {
      switches.set(name, value);
    }
    assert.equal(resolveStartupWslDistro(platform, { VELMORA_WSL_DISTRO }), expected);
  }
});
