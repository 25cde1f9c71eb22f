/*
 * Runs resolveMaxPreviewSlots through a table of settings and variables, covering both the order
 * of the sources and the limits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveMaxPreviewSlots } from './previewSlots.ts';

test('the number of previews comes from environment, setting or flag, in this order, and is always valid', () => {
  // The flag is present in all stored cases too. A blank setting falls back to its 3, but "many"
  // gives the default 6: an unusable setting still outranks the flag.
  const override = { 'tarrow.developer.customFlagOverrides': '{"computer.maxPreviewSlots":3}' };
  const stored = (value: string) => ({ ...override, 'computer.maxPreviewSlots': value });
  const env = { VMR_MAX_PREVIEW_SLOTS: '2' };
  // The variable counts only if the application isn't packaged, hence 8 and then 2 for the same
  // input. A stored 20 is cut to 12.
  const cases: [Record<string, string>, NodeJS.ProcessEnv, boolean, number][] = [
    [{}, {}, true, 6],
    [override, {}, true, 3],
    [stored('8'), {}, true, 8],
    [stored('"8"'), {}, true, 8],
    [stored('many'), {}, true, 6],
    [stored('20'), {}, true, 12],
    [stored(' '), {}, true, 3],
    [stored('8'), env, true, 8],
    [stored('8'), env, false, 2],
  ];
  for (const [items, variables, isPackaged, slots] of cases) {
    assert.equal(
      resolveMaxPreviewSlots(items, variables, isPackaged),
      slots,
      JSON.stringify(items),
    );
  }
});
