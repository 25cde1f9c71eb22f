import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Menu } from 'electron';
import { setupApplicationMenu } from './applicationMenu.ts';

const labelsOf = (menu: Menu | null | undefined) =>
  menu?.items.filter(({ type, visible }) => visible && type !== 'separator').map((i) => i.label);

function build(isMac: boolean, updateActions = {}) {
  setupApplicationMenu({ openNewWindow: () => {}, updateActions }, isMac);
  return Menu.getApplicationMenu();
}

test("the menu has the platform's usual items and the application's own", () => {
  const menu = build(false);
  assert.deepEqual(labelsOf(menu), ['File', 'Edit', 'View', 'Window', 'Help']);
  const [file, , view, , help] = menu?.items ?? [];
  assert.deepEqual(labelsOf(file?.submenu), ['New Window', 'Quit']);
  assert.deepEqual(labelsOf(help?.submenu), ['Docs']);
  assert.deepEqual(labelsOf(view?.submenu), [
    ...['Reload', 'Force Reload', 'Toggle Developer Tools'],
    ...['Actual Size', 'Zoom In', 'Zoom Out', 'Toggle Full Screen'],
  ]);

  const [application, macFile] = build(true)?.items ?? [];
  assert.equal(labelsOf(application?.submenu)?.[1], 'Check for Updates');
  assert.deepEqual(labelsOf(macFile?.submenu), ['New Window', 'Close Window']);
});

test('a click on the update item does what its current label says', () => {
  const done: string[] = [];
  const menu = build(true, {
    'Check for Updates': () => done.push('check'),
    'Restart to Update': () => done.push('restart'),
  });
  const item = menu?.getMenuItemById('check-for-updates');
  assert.ok(item);
  for (const label of ['Check for Updates', 'Downloading Update...', 'Restart to Update']) {
    item.label = label;
    item.click();
  }
  assert.deepEqual(done, ['check', 'restart']);
});
