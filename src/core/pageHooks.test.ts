import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { type Certificate, WebContentsView } from 'electron';
import { devices, requestClientCertificate } from '../../shell/testing/index.ts';
import { startShell } from '../../test/shell.ts';
import { fetchForPage } from '../guest/session/requestsForPages.ts';
import { prepareNewSessionsAndPages } from './pageHooks.ts';

test('no site gets a certificate or a Bluetooth device that its user has not chosen', async (t) => {
  const { stop } = await startShell();
  t.after(stop);
  const installed = [{ subjectName: 'Ada' } as Certificate];
  const forIcon: unknown[] = [];
  const server = createServer(async ({ url, headers }, response) => {
    if (url === '/icon') {
      forIcon.push(await requestClientCertificate(null, headers.host ?? '', installed));
    }
    response.end();
  });
  t.after(() => server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  prepareNewSessionsAndPages(async () => {});
  const page = new WebContentsView().webContents;
  await page.loadURL(address);

  assert.equal(await requestClientCertificate(page, address, installed), undefined);
  const signal = AbortSignal.timeout(60_000);
  await fetchForPage(page.session, `${address}icon`, { origin: 'https://site.test', signal });
  assert.deepEqual(forIcon, [undefined]);
  assert.equal(await requestClientCertificate(null, 'work.test:443', installed), installed[0]);

  devices.plugIn('bluetooth', { deviceId: 'heart', deviceName: 'Heart rate' });
  const request = 'navigator.bluetooth.requestDevice({ acceptAllDevices: true })';
  const answer = `${request}.then(() => 'a device', ({ name }) => name)`;
  assert.equal(await page.executeJavaScript(answer, true), 'NotFoundError');
  page.close();
});
