/*
 * Runs scripts/start.ts with a folder whose electron is a shell script, so that the arguments and
 * signals it gets can be read from the output. The steps wait for each other: first the arguments,
 * then the signals, then the file that lets the script end.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { until } from './until.ts';

const root = resolve(import.meta.dirname, '..');
const onLinux = { skip: process.platform !== 'linux' && 'elsewhere Electron needs no switches' };

/** Takes Electron's place: prints its arguments and each SIGTERM, and ends with exit code 5. */
const ELECTRON = `#!/bin/sh
trap 'echo TERM' TERM
echo "$@"
while [ -e "$0" ] && [ ! -e "$0.end" ]; do sleep 0.05; done
exit 5
`;

test(
  'npm start gives Electron its switches, passes on one signal, and ends with its exit code',
  onLinux,
  async (t) => {
    const dir = mkdtempSync(join(tmpdir(), 'hub-electron-'));
    t.after(() => rmSync(dir, { recursive: true }));
    writeFileSync(join(dir, 'electron'), ELECTRON, { mode: 0o755 });
    const start = spawn(process.execPath, ['scripts/start.ts', '--mine'], {
      cwd: root,
      env: {
        ...process.env,
        ELECTRON_OVERRIDE_DIST_PATH: dir,
        ELECTRON_OZONE_PLATFORM_HINT: 'headless',
      },
    });
    let output = '';
    const said = (text: string) => until(text, () => output.includes(text));
    start.stdout.setEncoding('utf8').on('data', (chunk) => (output += chunk));
    await said('--mine\n');
    // Chromium doesn't run as root with its sandbox, so there the switch must appear; for other
    // users it may or may not.
    const sandbox = process.getuid?.() === 0 ? ' --no-sandbox' : '(?: --no-sandbox)?';
    assert.match(output, new RegExp(`\n${root} --ozone-platform=headless${sandbox} --mine\n$`));

    start.kill('SIGTERM');
    await said('TERM\n');
    start.kill('SIGTERM');
    start.kill('SIGTERM');
    // The script's loop ends when it finds this file, so until now it outlives the signals.
    writeFileSync(join(dir, 'electron.end'), '');
    assert.deepEqual(await once(start, 'exit'), [5, null]);
    // Splitting gives one piece more than there are matches: 2 pieces mean one TERM for three
    // signals.
    assert.equal(output.split('TERM\n').length, 2);
  },
);
