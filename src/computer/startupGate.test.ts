/*
 * Checks `isComputerUseEnabled` with items, environment and packaging passed in as arguments, so
 * the outcome doesn't depend on the machine that runs the test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isComputerUseEnabled } from './startupGate.ts';

const flag = (value: unknown) => ({ 'enable-vmr-hub-cua-macos': value });
const override = (value: unknown) => ({
  'tarrow.developer.customFlagOverrides': JSON.stringify(flag(value)),
});

test("a developer's override wins over the server's flag, and in development the environment over both", () => {
  // Only a boolean override counts here: the string 'false' and JSON that can't be parsed both
  // leave the server's 'true' standing.
  const cases: [object, boolean][] = [
    [{}, false],
    [flag('true'), true],
    [flag('TRUE'), false],
    [flag('1'), false],
    [{ ...flag('true'), ...override(false) }, false],
    [{ ...flag('false'), ...override(true) }, true],
    [{ ...flag('true'), ...override('false') }, true],
    [{ ...flag('true'), 'tarrow.developer.customFlagOverrides': '{' }, true],
  ];
  for (const [items, expected] of cases) {
    assert.equal(isComputerUseEnabled({ ...items }, {}, true), expected, JSON.stringify(items));
  }
  const env = { VMR_ENABLE_CUA: '1' };
  // While unpackaged, the variable beats an override of false. Once packaged it is ignored.
  assert.equal(isComputerUseEnabled({ ...override(false) }, env, false), true);
  assert.equal(isComputerUseEnabled({ ...override(false) }, env, true), false);
});
