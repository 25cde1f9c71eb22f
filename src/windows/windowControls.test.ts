/*
 * Runs both functions on tables and plain objects: first the choice between drawn and native
 * window buttons, then the hiding of the developer tools entry in a menu. Platform, variable,
 * switches and build kind are all passed in, so the results don't depend on the machine or on
 * Electron's `app`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Menu } from 'electron';
import {
  configureDebugConsoleMenu,
  isCustomWindowControlsEnabled,
  type WindowControlsSettings,
} from './windowControls.ts';

test("a switch or variable turns the page's own window buttons on, and another one forces the native ones", () => {
  const custom = 'custom-window-controls';
  const native = 'native-window-controls';
  // Rows without `platform` run as Linux. The last two show precedence: the native switch beats
  // the custom one and '1', and macOS beats everything.
  const cases: [WindowControlsSettings & { switches?: string[]; wish?: string }, boolean][] = [
    [{}, false],
    [{ switches: [custom] }, true],
    [{ wish: '1' }, true],
    [{ wish: 'yes' }, false],
    [{ isForemark: true }, true],
    [{ isForemark: true, wish: 'no' }, true],
    [{ isForemark: true, wish: '0' }, false],
    [{ isForemark: true, wish: '1', switches: [custom, native] }, false],
    [{ platform: 'darwin', isForemark: true, wish: '1', switches: [custom] }, false],
  ];
  for (const [{ switches = [], wish, ...settings }, expected] of cases) {
    const enabled = isCustomWindowControlsEnabled({
      platform: 'linux',
      isForemark: false,
      env: { VMR_CUSTOM_WINDOW_CONTROLS: wish },
      hasSwitch: (name) => switches.includes(name),
      ...settings,
    });
    assert.equal(enabled, expected, JSON.stringify({ ...settings, switches, wish }));
  }
});

test('builds without developer tools hide their menu items', () => {
  const makeMenu = () => {
    const tools = { role: 'toggleDevTools', visible: true };
    const reload = { role: 'reload', visible: true };
    // `tools` sits one submenu deeper than `reload`, so it is hidden only if the function also
    // descends into nested submenus.
    const view = { submenu: { items: [reload, { submenu: { items: [tools] } }] } };
    return { menu: { items: [view] } as unknown as Menu, tools, reload };
  };
  const packaged = makeMenu();
  configureDebugConsoleMenu(packaged.menu, false);
  assert.deepEqual([packaged.tools.visible, packaged.reload.visible], [false, true]);
  const development = makeMenu();
  configureDebugConsoleMenu(development.menu, true);
  assert.equal(development.tools.visible, true);
});
