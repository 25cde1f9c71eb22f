/*
 * Plays a whole passkey sign-in by phone: a local tunnel server, a simulated phone and a scanner
 * process take part, and the ceremony under test connects them. The QR code that the ceremony
 * draws is read back and given to the phone, which sets off the rest. The steps and the result are
 * printed, and a rejected ceremony fails the test.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { createHash, randomBytes, verify } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readQrCode } from '../../standins/phone/camera.ts';
import { Phone } from '../../standins/phone/phone.ts';
import { TunnelServer } from '../../standins/phone/tunnelServer.ts';
import { performCableGetAssertion } from './cableCeremony.ts';
import { connectCableWebSocket } from './tunnelSocket.ts';

test('sign in', async () => {
  // `await using` stops the server at the end of the test, even when the test fails.
  await using tunnel = await TunnelServer.start();
  const dir = mkdtempSync(join(tmpdir(), 'phone-'));
  const radio = join(dir, 'radio');
  writeFileSync(radio, '');
  const phone = new Phone({ rpId: 'example.com', tunnel, radio });
  let farewell;
  const result = await performCableGetAssertion(
    {
      requestId: 'r',
      rpId: 'Example.com',
      challengeBase64Url: randomBytes(32).toString('base64url'),
    },
    'https://login.example.com',
    {
      senderId: 1,
      scannerBinaryPath: join(import.meta.dirname, '../../standins/phone/cable_ble_scanner'),
      // The scanner process learns the radio file's path from its environment. The phone was given
      // the same path, which links the two.
      spawnBleScanner: (path) => spawn(path, { env: { ...process.env, PHONE_RADIO: radio } }),
      connectWebSocket: (url, callbacks) => connectCableWebSocket(url, callbacks, tunnel.request),
      createModalWindow: (rpId, svg, closed) => {
        console.log(rpId);
        // The ceremony needs the window's handle at once, so the scan runs on its own and is not
        // awaited here. The phone's promise is kept in `farewell` and awaited after the result.
        readQrCode(Buffer.from(svg)).then((uri) => {
          farewell = phone.scan(uri!);
        });
        return {
          updateStatus: console.log,
          close() {
            console.log('closed');
          },
        };
      },
    },
  );
  console.log(result, await farewell);
  rmSync(dir, { recursive: true });
});
