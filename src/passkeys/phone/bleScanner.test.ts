/*
 * Tests the reading of adverts with shell scripts in the scanner's place, whose output and exit
 * code each case chooses. One key and one advert made with it serve all these cases. The last test
 * covers the helper's path and the check that it can run.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  isCableBleScannerAvailable,
  readAdvert,
  resolveCableBleScannerBinaryPath,
} from './bleScanner.ts';
import { encryptCableEid } from './cableEid.ts';

const key = Buffer.alloc(64, 'key');
const advert = encryptCableEid(Buffer.alloc(16), key).toString('hex');
const hear = (script: string) => readAdvert(spawn('sh', ['-c', script]), key);

test("the first advert with our key is found, however the scanner's output is split", async () => {
  // In the first script, the lines before the good one are too short, not hexadecimal, or not
  // encrypted with our key. The extra `ff` does no harm, and the late error finds the promise
  // already settled. The second script splits the advert over two writes, in mixed case and with a
  // carriage return.
  const scripts = [
    `printf 'scanning\\nEID:${advert.slice(1)}\\nEID:${advert.slice(2)}zz\\nEID:${'0'.repeat(40)}\\nEID:${advert}ff\\nERROR:late\\n'`,
    `printf 'EID:${advert.slice(0, 9)}'; sleep 0.05; printf '${advert.slice(9).toUpperCase()}\\r\\n'`,
  ];
  for (const script of scripts) assert.equal((await hear(script)).domainId, 0);
});

test("an endless line of the scanner doesn't slow the application down", {
  // This takes some seconds on a busy machine, and minutes if the whole line is kept.
  timeout: 60_000,
}, async () => {
  const noise = "head -c 200000000 /dev/zero | tr '\\\\0' x";
  assert.equal((await hear(`${noise}; printf '\\nEID:${advert}\\n'`)).domainId, 0);
});

test("a scanner's failure is reported", async () => {
  // The first failure wins: after an ERROR line, the exit code no longer matters. The advert in
  // the third case has no newline, so it is never read as a line, and the exit decides. A scanner
  // killed by a signal has the code null.
  const endings = [
    [`echo ERROR:Bluetooth is off; exit 1`, 'Bluetooth scanner error (Bluetooth is off)'],
    [`echo ERROR:`, 'Bluetooth scanner error ()'],
    [`printf EID:${advert}; exit 3`, 'Bluetooth scanner exited unexpectedly (code 3)'],
    [`kill $$`, 'Bluetooth scanner exited unexpectedly (code null)'],
  ] as const;
  for (const [script, message] of endings) {
    await assert.rejects(hear(script), { message: `[NotAllowedError] ${message}` });
  }
  await assert.rejects(readAdvert(spawn(join(import.meta.dirname, 'missing')), key), /ENOENT/);
});

test("the scanner is found in the application's folder, and is used on macOS only", () => {
  const folders = { resourcesPath: 'resources', appPath: 'app' };
  const packaged = resolveCableBleScannerBinaryPath({ ...folders, isPackaged: true });
  assert.equal(packaged, join('resources', 'bin', 'cable_ble_scanner'));
  const unpackaged = resolveCableBleScannerBinaryPath({ ...folders, isPackaged: false });
  assert.equal(unpackaged, join('app', 'bin', 'cable_ble_scanner'));

  assert.ok(isCableBleScannerAvailable(process.execPath, 'darwin'));
  assert.ok(!isCableBleScannerAvailable(process.execPath, 'linux'));
  assert.ok(!isCableBleScannerAvailable(import.meta.filename, 'darwin'), 'not executable');
  assert.ok(!isCableBleScannerAvailable('missing', 'darwin'));
});
