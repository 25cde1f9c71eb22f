/*
 * Checks the validation of requests and the choice of time limits with tables of inputs and
 * expected results, without starting any page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { faultOfRequest, resolveScriptJailTimeoutMs } from './jailRequest.ts';

test('an invalid request is refused with its first fault', () => {
  const request = { jailId: 'a'.repeat(128), pageFacadeBundle: 'x', modelScript: '' };
  const badId = 'jailId must be a valid non-empty identifier';
  const badBundle = 'pageFacadeBundle must be a non-empty string';
  // The checks run in a fixed order, which the `taken` case shows: it lacks both scripts, yet the
  // duplicate id is reported. The first case has the longest id allowed and an empty script, which
  // is valid.
  const cases: [request: unknown, fault: string | undefined][] = [
    [request, undefined],
    [{ ...request, jailId: 'A-z.0:_' }, undefined],
    [undefined, 'Request payload must be an object'],
    ...['', 'a b', 'a/b', 'a\n', 'a'.repeat(129), 1].map((jailId): [unknown, string] => [
      { ...request, jailId },
      badId,
    ]),
    [{ jailId: 'taken' }, 'Duplicate active jailId: taken'],
    [{ ...request, pageFacadeBundle: ' \n' }, badBundle],
    [{ ...request, pageFacadeBundle: ['x'] }, badBundle],
    [{ ...request, modelScript: undefined }, 'modelScript must be a string'],
  ];
  for (const [given, fault] of cases) {
    assert.equal(
      faultOfRequest(given, (id) => id === 'taken'),
      fault,
      JSON.stringify(given),
    );
  }
});

test("a run's time limit is rounded down and kept within bounds", () => {
  // Values that aren't finite numbers get the default, not the nearest bound. So `-Infinity` gives
  // 30,000 and the text '100' isn't converted.
  const limits: [timeoutMs: unknown, limit: number][] = [
    [10, 50],
    [-Infinity, 30_000],
    [1234.9, 1234],
    [45_000, 30_000],
    ['100', 30_000],
    [Number.NaN, 30_000],
    [undefined, 30_000],
  ];
  for (const [timeoutMs, limit] of limits) {
    assert.equal(resolveScriptJailTimeoutMs({ timeoutMs }), limit);
  }
});
