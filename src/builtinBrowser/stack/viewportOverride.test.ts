import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { after, before, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { session } from 'electron';
import { playAllHosts } from '../../../test/allHosts.ts';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';
import { SIGN_IN_HOST } from '../../util/services.ts';

const SIGN_IN = `http://${SIGN_IN_HOST}/`;

const server = createServer(({ url }, response) => {
  if (url === '/away') response.writeHead(302, { location: SIGN_IN }).end();
  else response.setHeader('content-type', 'text/html').end('<title>Site</title>');
});
let stop: () => Promise<void>;
let hosts: Awaited<ReturnType<typeof playAllHosts>>;
before(async () => {
  ({ stop } = await startShell());
  hosts = await playAllHosts(server);
  await hosts.lead(session.fromPartition('persist:hub-browser-test'));
});
after(async () => {
  hosts.close();
  await stop();
});

const size = (width: number, height = width) => ({ width, height });

test('a page gets a viewport of whole DIP within the limits, and of several requests only the last', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const { guest, view } = await acquire('a', { initialUrl: 'http://site.test/' });
  const seen = () => guest.executeJavaScript('[innerWidth, innerHeight]');
  const { width, height } = view.getBounds();
  const before = [width, height];
  // The engine may give the page its view's size only after the load.
  await until("the view's first size", async () => isDeepStrictEqual(await seen(), before));
  for (const bad of [size(0.4, 100), size(-5), size(Number.NaN)]) {
    assert.equal(await controller.setViewportSize('a', bad), false);
  }
  assert.deepEqual(await seen(), before);
  const sent = t.mock.method(guest.debugger, 'sendCommand');
  const asked = [300, 500, 700].map((side) => controller.setViewportSize('a', size(side)));
  assert.deepEqual(await Promise.all(asked), [true, true, true]);
  const applied = sent.mock.calls.flatMap(({ arguments: [method, params] }) =>
    method === 'Emulation.setDeviceMetricsOverride' ? [params.width] : [],
  );
  assert.deepEqual(applied, [700]);
  assert.deepEqual(await seen(), [700, 700]);
  await controller.setViewportSize('a', size(10_000, 50.6));
  assert.deepEqual(await seen(), [8192, 51]);
  await controller.setViewportSize('a', null);
  // The engine gives the page its view's size some time after the command.
  await until("the view's size", async () => isDeepStrictEqual(await seen(), before));
});

test("without a viewport override a page has its view's present size, also after a crash", async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const { guest, view } = await acquire('a', { initialUrl: 'http://site.test/' });
  const width = () => guest.executeJavaScript('innerWidth');
  await controller.setViewportSize('a', size(300));
  view.setBounds({ x: 0, y: 0, ...size(450) });
  await controller.setViewportSize('a', size(500));
  const gone = once(guest, 'render-process-gone');
  guest.forcefullyCrashRenderer();
  await gone;
  await controller.setViewportSize('a', null);
  await controller.navigate('a', 'http://site.test/');
  await until("the view's width", async () => (await width()) === 450);
});

for (const hasThreeLayers of [false, true]) {
  const where = `${hasThreeLayers ? 'three' : 'two'}-layer window`;
  test(`a sign-in page in a ${where} gets no viewport override, also after a redirect`, async (t) => {
    const { controller, acquire, show } = openTabWindow(t, { hasThreeLayers });
    const { guest } = await acquire('a', { initialUrl: 'http://site.test/' });
    show('a');
    const width = () => guest.executeJavaScript('innerWidth');
    for (const way of [SIGN_IN, 'http://site.test/away']) {
      await controller.navigate('a', 'http://site.test/');
      assert.equal(await controller.setViewportSize('a', size(400)), true);
      assert.equal(await width(), 400);
      await controller.navigate('a', way);
      assert.equal(guest.getURL(), SIGN_IN);
      await until("the view's width", async () => (await width()) === 600);
      assert.equal(await controller.setViewportSize('a', size(400)), false);
    }
  });
}

test('a viewport size that the page refuses is reported as an error', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl: 'http://site.test/' });
  const send = guest.debugger.sendCommand.bind(guest.debugger);
  t.mock.method(guest.debugger, 'sendCommand', (method: string, params?: object) =>
    method.startsWith('Emulation.setDevice')
      ? Promise.reject(new Error('No'))
      : send(method, params),
  );
  await assert.rejects(controller.setViewportSize('a', size(400)), { message: 'No' });
  await assert.rejects(controller.insertText('a', 'text'), { message: 'No' });
});
