/*
 * Checks in a page how device requests are answered when nothing is plugged in, when the
 * application doesn't react, and when it picks a device that arrives during the request. `devices`
 * supplies the simulated hardware, and the page's own promise shows the outcome. The order
 * matters, as plugged devices stay for the later steps.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { devices } from '../testing/index.ts';

test('a page gets the device that the application chooses, also one plugged in meanwhile', async (t) => {
  const { stop } = await startShell();
  const server = createServer((_request, response) => response.end('A page'));
  t.after(async () => {
    server.close().closeAllConnections();
    await stop();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { webContents: page } = new WebContentsView();
  await page.loadURL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  // Chromium wants a user gesture for such requests, which the `true` simulates. A rejection
  // becomes the error's name, so both outcomes come back as strings.
  const ask = (request: string) =>
    page.executeJavaScript(
      `navigator.${request}.then(JSON.stringify, (error) => error.name)`,
      true,
    );
  const requests = {
    usb: 'usb.requestDevice({ filters: [] })',
    serial: 'serial.requestPort()',
    hid: 'hid.requestDevice({ filters: [] })',
  };
  assert.equal(await ask(requests.usb), 'NotFoundError');
  assert.equal(await ask(requests.hid), '[]');

  // If the application leaves the choice to Electron, only a Bluetooth device is granted.
  const heart = { deviceId: 'heart', deviceName: 'Heart rate' };
  devices.plugIn('bluetooth', heart);
  const bluetooth = 'bluetooth.requestDevice({ acceptAllDevices: true })';
  assert.deepEqual(JSON.parse(await ask(bluetooth)), heart);

  const port = { portId: 'one', portName: 'COM1' };
  devices.plugIn('serial', port);
  page.session.on('select-serial-port', (event, ports, contents, choose) => {
    event.preventDefault();
    assert.deepEqual([ports, contents], [[port], page]);
    // Must listen before `plugIn`, which emits the event synchronously. The answer is looked up
    // among the devices plugged in by then, so `two` is found although `ports` lists only `one`.
    page.session.once('serial-port-added', (_event, added) => choose(added.portId));
    devices.plugIn('serial', { portId: 'two', portName: 'COM2' });
  });
  assert.deepEqual(JSON.parse(await ask(requests.serial)), { portId: 'two', portName: 'COM2' });
});
