import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('a page on top has none of the styles that keep its pickers closed below', async (t) => {
  const { controller, acquire, show } = openTabWindow(t);
  const { guest } = await acquire('a');
  const sheets = new Set<string>();
  let last = 0;
  t.mock.method(guest, 'insertCSS', async (css: string) => {
    const key = `${++last}`;
    if (css.includes('base-select')) sheets.add(key);
    return key;
  });
  t.mock.method(guest, 'removeInsertedCSS', async (key: string) => void sheets.delete(key));
  controller.getState('a');
  guest.on('did-start-navigation', () => sheets.clear());
  await guest.loadURL('data:text/html,<select><option>1</select>');
  await setImmediate();
  assert.equal(sheets.size, 1);
  show('a');
  await setImmediate();
  assert.equal(sheets.size, 0);
  controller.setOverlayActive('a', true);
  controller.setOverlayActive('a', false);
  await setImmediate();
  assert.equal(sheets.size, 0, 'also when the page came up before its styles were there');
});
