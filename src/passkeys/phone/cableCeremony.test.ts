import assert from 'node:assert/strict';
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { hash, randomBytes, verify } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { readQrCode } from '../../../standins/phone/camera.ts';
import { type ConversationEnd, Phone, type PhoneBehaviour } from '../../../standins/phone/phone.ts';
import { TunnelServer } from '../../../standins/phone/tunnelServer.ts';
import type { CableAssertionRequest } from '../assertionTypes.ts';
import { type CableCeremonyDeps, performCableGetAssertion } from './cableCeremony.ts';
import { type CableWebSocketConnection, connectCableWebSocket } from './tunnelSocket.ts';

const limit = { timeout: 30_000 };
const folder = mkdtempSync(join(tmpdir(), 'phone-'));
after(() => rmSync(folder, { recursive: true }));

/** The parts of a running sign-in that a test can use. */
interface RunningSignIn {
  phone: Phone;
  interruption: AbortController;
  /** The file that plays the air between phone and scanner. */
  radio: string;
  /**
   * The scanner and the sheet are missing until the ceremony asks for them, and stay so if it
   * fails earlier or a test replaces the function that makes them.
   */
  scanner?: ChildProcessWithoutNullStreams;
  sheet?: { qrSvg: string; userCloses: () => void; open: boolean };
  status: string[];
  /** May wrap the connection to the tunnel. */
  meddle(connection: CableWebSocketConnection): CableWebSocketConnection;
}

/** Runs one sign-in, and checks that it leaves nothing behind. */
async function signIn(
  act: (room: RunningSignIn) => unknown,
  request: Partial<CableAssertionRequest> = {},
  deps: Partial<CableCeremonyDeps> = {},
) {
  // Its disposal waits for all clients: a tunnel left open would keep the test from ending.
  await using tunnel = await TunnelServer.start();
  // Each sign-in has a file of its own, so no advert of an earlier phone can reach it.
  const radio = join(folder, randomBytes(8).toString('hex'));
  // Two digits are fewer than the 40 that an advert needs, so the reader must pass over this line.
  writeFileSync(radio, 'EID:00\n');
  const phone = new Phone({ rpId: 'example.com', tunnel, radio });
  const interruption = new AbortController();
  const meddle: RunningSignIn['meddle'] = (connection) => connection;
  const room: RunningSignIn = { phone, interruption, radio, status: [], meddle };
  // Not awaited here: the ceremony runs synchronously until it waits for the scanner's advert.
  // When the call returns, the sheet is open, the scanner has been spawned and the timer is set,
  // unless the ceremony has failed already.
  const signingIn = performCableGetAssertion(
    {
      requestId: 'sign-in',
      rpId: 'Example.com',
      challengeBase64Url: Buffer.alloc(32, 'challenge').toString('base64url'),
      ...request,
    },
    'https://login.example.com',
    {
      interruption,
      scannerBinaryPath: join(import.meta.dirname, '../../../standins/phone/cable_ble_scanner'),
      spawnBleScanner(path) {
        room.scanner = spawn(path, { env: { ...process.env, PHONE_RADIO: radio } });
        return room.scanner;
      },
      createModalWindow(_rpId, qrSvg, userCloses) {
        const sheet = { qrSvg, userCloses, open: true };
        room.sheet = sheet;
        return {
          updateStatus: (text) => room.status.push(text),
          close: () => {
            sheet.open = false;
          },
        };
      },
      connectWebSocket(url, callbacks) {
        // `room.meddle` is looked up only when the connection opens, so a test can still replace
        // it after the ceremony has begun.
        const onOpen = (opened: CableWebSocketConnection) => callbacks.onOpen(room.meddle(opened));
        return connectCableWebSocket(url, { ...callbacks, onOpen }, tunnel.request);
      },
      ...deps,
    },
  );
  // The result isn't awaited. A test that needs the end of the phone's conversation must keep that
  // promise itself.
  act(room);
  try {
    return await signingIn;
  } finally {
    assert.ok(!room.sheet?.open);
    const { scanner } = room;
    // An exit code and a signal that are both null mean that the scanner still runs, so its end
    // must be awaited. If it has ended already, "exit" won't come again and waiting would hang. A
    // scanner that the ceremony forgot to kill makes the test time out here.
    if (scanner?.exitCode === null && scanner.signalCode === null) await once(scanner, 'exit');
  }
}

async function scan(
  { phone, sheet }: RunningSignIn,
  behaviour?: PhoneBehaviour,
): Promise<ConversationEnd> {
  // Reads the code from the picture that the user would see, so an encoding or drawing mistake
  // fails the test too.
  const uri = await readQrCode(Buffer.from(sheet!.qrSvg));
  return phone.scan(uri!, behaviour);
}

test('a phone signs a page in', limit, async () => {
  let room!: RunningSignIn;
  let conversationEnd!: Promise<ConversationEnd>;
  const result = await signIn((opened) => {
    room = opened;
    conversationEnd = scan(room);
  });
  const bytes = (text: string) => Buffer.from(text, 'base64url');
  const clientData = bytes(result.clientDataJSONBase64Url);
  // WebAuthn signatures cover the authenticator data followed by the SHA-256 hash of the client
  // data, not the client data itself.
  const signed = Buffer.concat([
    bytes(result.authenticatorDataBase64Url),
    hash('sha256', clientData, 'buffer'),
  ]);
  const signature = bytes(result.signatureBase64Url);
  assert.ok(verify('sha256', signed, room.phone.publicKey, signature));
  assert.equal(JSON.parse(clientData.toString()).origin, 'https://login.example.com');
  assert.deepEqual(bytes(result.id), room.phone.credentialId);
  assert.deepEqual(bytes(result.userHandleBase64Url!), room.phone.userHandle);
  assert.deepEqual(room.status, [
    'Connecting to your device…',
    'Verify on your device to continue…',
  ]);
  // The sign-in returns without waiting for the phone, so the phone's view of the ending is
  // checked separately: it must get both a shutdown message and a close frame.
  assert.deepEqual(await conversationEnd, { shutdown: true, closeFrame: true });
});

test("a sign-in succeeds even if its last message can't be sent", limit, async (t) => {
  // Keeps the expected message out of the test's output and counts it.
  const error = t.mock.method(console, 'error', () => {});
  const fail = () => {
    throw new Error('gone');
  };
  const result = await signIn((room) => {
    let sent = 0;
    room.meddle = ({ send, close }) => ({
      // The first two messages pass, and from the third on sending throws.
      send: (message) => (++sent < 3 ? send(message) : fail()),
      close() {
        // The real connection is closed before the failure, as the tunnel server waits for its
        // clients when it is disposed of.
        close();
        fail();
      },
    });
    void scan(room);
  });
  assert.ok(result.signatureBase64Url);
  // The clean-up step for the tunnel catches the failure and logs it once, and the answer still
  // gets through.
  assert.equal(error.mock.callCount(), 1);
});

const cancelled = '[NotAllowedError] Passkey sign-in cancelled by user';

const endings: {
  name: string;
  message: string | RegExp;
  act?: (room: RunningSignIn) => unknown;
  request?: Partial<CableAssertionRequest>;
  deps?: Partial<CableCeremonyDeps>;
}[] = [
  {
    name: 'it is interrupted',
    message: 'enough',
    act: ({ interruption }) => interruption.abort(new Error('enough')),
  },
  {
    name: 'the user closes the sheet',
    message: cancelled,
    act: ({ sheet }) => sheet!.userCloses(),
  },
  {
    name: 'the sheet closes as soon as it opens',
    message: cancelled,
    deps: {
      createModalWindow(_rpId, _qrSvg, userCloses) {
        // Runs before the ceremony listens for the abort, so that listener would miss it. The
        // ceremony has to check the signal once more after opening the sheet.
        userCloses();
        return { updateStatus() {}, close() {} };
      },
      spawnBleScanner: () => assert.fail('scans all the same'),
    },
  },
  {
    name: 'the scanner is missing',
    message: '[NotAllowedError] Prebuilt macOS BLE scanner helper is unavailable',
    deps: { scannerBinaryPath: 'missing', spawnBleScanner: undefined },
  },
  {
    name: 'the scanner reports an error',
    message: '[NotAllowedError] Bluetooth scanner error (Bluetooth is off)',
    act: ({ radio }) => appendFileSync(radio, 'ERROR:Bluetooth is off\n'),
  },
  {
    name: 'the scanner ends',
    message: '[NotAllowedError] Bluetooth scanner exited unexpectedly (code null)',
    // A killed process has no exit code, hence the null in the message.
    act: ({ scanner }) => scanner!.kill(),
  },
  {
    name: 'the tunnel does not know the phone',
    message: 'caBLEv2 tunnel server returned HTTP 404',
    act: (room) => scan(room, 'absent'),
  },
  {
    name: 'the phone has another pre-shared key',
    message: 'Noise handshake GCM authentication failed',
    act: (room) => scan(room, 'wrongSecret'),
  },
  {
    name: 'the phone shuts the connection down',
    message: '[NotAllowedError] caBLEv2 connection shut down by authenticator',
    act: (room) => scan(room, 'shutsDown'),
  },
  {
    name: 'the phone leaves',
    message: '[NotAllowedError] caBLEv2 tunnel closed before assertion completed',
    act: (room) => scan(room, 'hangsUp'),
  },
  {
    name: 'the phone does not verify its user',
    message: '[NotAllowedError] Authenticator did not assert User Verification (UV)',
    act: (room) => scan(room, 'unverified'),
    request: { userVerification: 'required' },
  },
];

for (const { name, message, act = () => {}, request, deps } of endings) {
  test(`the sign-in ends when ${name}`, limit, async () => {
    await assert.rejects(signIn(act, request, deps), { message });
  });
}

test('a sign-in times out', limit, async (t) => {
  // Pairs of a requested and an effective timeout. Anything that isn't a usable number gives the
  // default of 120,000 ms, 0 is raised to 15,000, and 200,000 is lowered to 180,000.
  const times: [unknown, number][] = [
    [undefined, 120_000],
    ['soon', 120_000],
    [NaN, 120_000],
    [0, 15_000],
    [200_000, 180_000],
  ];
  // Only `setTimeout` is faked. It must be faked before the ceremony sets its timer.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  for (const [timeoutMs, expected] of times) {
    const act = ({ interruption }: RunningSignIn) => {
      // One millisecond before the limit the sign-in must still be running, and the next tick ends
      // it.
      t.mock.timers.tick(expected - 1);
      assert.ok(!interruption.signal.aborted);
      t.mock.timers.tick(1);
    };
    const message = '[NotAllowedError] Passkey sign-in timed out';
    await assert.rejects(signIn(act, { timeoutMs: timeoutMs as number }), { message });
  }
});
