/*
 * Checks the settings that a desktop host reads from files and the environment: its persisted id,
 * the kill switch and the cap on confinement. The tests use real files in one temporary directory,
 * which is removed at the end.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  clearSavedPause,
  confinementCap,
  killSwitchEngaged,
  makeActuatorId,
  persistedActuatorId,
} from './hostConfig.ts';

const dir = mkdtempSync(join(tmpdir(), 'host-config-'));
after(() => rmSync(dir, { recursive: true }));

test('a desktop keeps its id, whatever its computer is called later', (t) => {
  const path = join(dir, 'id');
  const own = makeActuatorId();
  // The id is derived from the host name, so another name gives another id, but one that was kept
  // in the file wins.
  assert.match(own, /^desktop-[0-9a-f]{8}$/);
  assert.notEqual(makeActuatorId('another'), own);
  assert.equal(persistedActuatorId(path), own);
  assert.equal(readFileSync(path, 'utf8'), own);
  writeFileSync(path, 'desktop-0123abcd\n');
  assert.equal(persistedActuatorId(path), 'desktop-0123abcd');
  // Capitals, a missing digit and leading text each make the kept id invalid, so the derived one
  // is returned.
  for (const odd of ['desktop-0123ABCD', 'desktop-0123abc', 'x desktop-0123abcd']) {
    writeFileSync(path, odd);
    assert.equal(persistedActuatorId(path), own);
  }
  const { mock } = t.mock.method(console, 'warn', () => {});
  // A directory can be neither read nor written as a file: the id is still returned, with a
  // warning.
  assert.equal(persistedActuatorId(dir), own);
  assert.match(String(mock.calls[0]?.arguments[0]), /could not persist actuator id: Error: EISDIR/);
});

test('the kill switch is turned on by its file or by exactly "0", the cap by a whole number', (t) => {
  const path = join(dir, 'off');
  const engaged = (VMR_DESKTOP_ENDPOINT?: string) =>
    killSwitchEngaged({ VMR_DESKTOP_ENDPOINT }, path);
  assert.deepEqual(['0', '00', 'false', '', undefined].map(engaged), [
    true,
    ...Array(4).fill(false),
  ]);
  writeFileSync(path, '');
  assert.equal(engaged(), true);
  const { mock } = t.mock.method(console, 'warn', () => {});
  clearSavedPause(path);
  // The second call finds no file, which must not cause a warning.
  clearSavedPause(path);
  assert.equal(engaged(), false);
  assert.equal(mock.callCount(), 0);
  // A directory in the file's place makes the removal fail.
  mkdirSync(path);
  clearSavedPause(path);
  assert.match(String(mock.calls[0]?.arguments[0]), /could not clear the saved pause/);

  // Blank text must give no cap, although Number('') is 0.
  const caps = ['0', ' 2 ', '-1', '2.5', 'two', '', ' ', undefined].map((value) =>
    confinementCap({ VMR_DESKTOP_CONFINEMENT_MAX: value }),
  );
  assert.deepEqual(caps, [0, 2, ...Array(6).fill(undefined)]);
});
