import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { devices } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { DeviceChooserController } from './deviceChooser.ts';
import { describeDevice } from './deviceLists.ts';
import type { DeviceChooserEvent } from './deviceRequest.ts';

const site = createServer((_request, response) => response.end('A page'));
let stop: () => Promise<void>;
let guest: WebContents;
before(async () => {
  ({ stop } = await startShell());
  await once(site.listen(0, '127.0.0.1'), 'listening');
  guest = new WebContentsView({ webPreferences: { partition: 'devices' } }).webContents;
  // Loopback counts as a secure context even over plain HTTP, and `navigator.serial` exists only
  // in one.
  await guest.loadURL(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);
});
after(async () => {
  guest.close();
  // `close` only stops new connections, so a kept-alive one from the guest could hold the server
  // open.
  site.close().closeAllConnections();
  await stop();
});

/** A Hub page that shows choosers. */
class Host extends EventEmitter {
  readonly events: DeviceChooserEvent[] = [];
  isDestroyed = () => false;
  send(_channel: string, event: DeviceChooserEvent): void {
    this.events.push(event);
    // Emitting the event under its type lets a test await a chooser with `once(host, 'open')`.
    this.emit(event.type, event);
  }
}

test('each page has one device request at a time, and gets only a device that is still plugged in', async () => {
  // The Hub page of this test never says that it shows a chooser.
  const controller = new DeviceChooserController({ claimTimeoutMs: 60_000 });
  const host = new Host();
  const page = host as unknown as WebContents;
  controller.configureSession(guest.session);
  controller.setHostResolver(() => ({
    hostSender: page,
    tabKey: 'tab',
    visible: true,
    isAgentStepActive: false,
  }));
  controller.setHostSubscribed(page, true);
  const port = (portId: string) => ({ portId, portName: `COM${portId}` });
  devices.plugIn('serial', port('1'));
  devices.plugIn('serial', port('2'));

  const ask = async () => {
    // Listens before the script runs, or the event could pass unheard.
    const opened = once(host, 'open');
    const answer: Promise<string> = guest.executeJavaScript(
      'navigator.serial.requestPort().then((port) => port.portId, (error) => error.name)',
      true,
    );
    // The answer is wrapped in an object because an async function would otherwise wait for it,
    // and it settles only after the test responds.
    return { id: (await opened)[0].requestId as string, answer };
  };
  const first = await ask();
  const second = await ask();
  // The second request settled the first and removed it, so a late response to its id finds
  // nothing.
  assert.equal(await first.answer, 'NotFoundError');
  assert.equal(controller.respond(page, first.id, { action: 'cancel' }), false);
  devices.unplug('serial', '1');
  const choose = (deviceId: string) =>
    controller.respond(page, second.id, { action: 'select', deviceId });
  // Choosing the unplugged port returns false and also ends the request, so the page gets an error
  // instead of waiting on.
  assert.equal(choose('1'), false);
  assert.equal(await second.answer, 'NotFoundError');

  const third = await ask();
  assert.equal(controller.respond(page, third.id, { action: 'select', deviceId: '2' }), true);
  assert.equal(await third.answer, '2');
  const fourth = await ask();
  controller.setHostSubscribed(page, false);
  assert.equal(await fourth.answer, 'NotFoundError');
  const fifth = ask();
  // Runs before the request arrives from the guest's process, so the fifth chooser finds a
  // subscribed host.
  controller.setHostSubscribed(page, true);
  const { answer } = await fifth;
  // The Hub page shows another document by now, so it hears nothing of the end.
  host.emit('did-navigate');
  assert.equal(await answer, 'NotFoundError');

  // By request: open and close for the first, open and update for the second, open for the third,
  // open and close for the fourth, open for the fifth. Answering a chooser sends no close.
  assert.deepEqual(
    host.events.map(({ type }) => type),
    ['open', 'close', 'open', 'update', 'open', 'open', 'close', 'open'],
  );

  controller.setHostSubscribed(page, true);
  const flood: Promise<string[]> = guest.executeJavaScript(
    `window.refused = 0;
    Promise.all(Array.from({ length: 30 }, () =>
      navigator.serial.requestPort().then((port) => port.portId, () => void refused++)))`,
    true,
  );
  // A new request either replaces the open chooser or is refused by the limit, so 29 of 30 fail
  // and one stays open.
  await until('a chooser that stays', () => guest.executeJavaScript('refused === 29'));
  const { requestId } = host.events.at(-1) as DeviceChooserEvent;
  assert.equal(controller.respond(page, requestId, { action: 'select', deviceId: '2' }), true);
  assert.ok((await flood).includes('2'));
});

test("device choosers show a device's name, vendor id and product id", () => {
  const ids = { deviceId: 'id', vendorId: 0x1f, productId: 0xabcd };
  // Ids are padded to four hex digits, so 0x1f becomes 001f. A blank `name` falls back to the
  // unknown label, but an empty `productName` or `displayName` is kept, since only a missing one
  // is replaced.
  const labels: [device: object, label: string][] = [
    [{ ...ids, name: ' Pad ' }, 'Pad (001f:abcd)'],
    [{ ...ids, name: ' ' }, 'Unknown device (001f:abcd)'],
    [{ ...ids }, 'Unknown device (001f:abcd)'],
    [{ ...ids, productName: '' }, ' (001f:abcd)'],
    [{ portId: 'id', portName: 'COM1' }, 'COM1'],
    [{ portId: 'id', portName: 'COM1', displayName: '' }, ''],
  ];
  for (const [device, label] of labels) {
    assert.deepEqual(describeDevice(device as Electron.USBDevice), { id: 'id', label });
  }
});
