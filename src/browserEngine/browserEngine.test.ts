import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { after, test } from 'node:test';
import { findChromium } from '../../shell/engine/chromium.ts';
import {
  browserProfileDir,
  closeAllBrowserSessions,
  PipeChromiumEngine,
  resolveBrowserEngine,
  spirelLaunchArgs,
} from './browserEngine.ts';
import { CdpPipeConnection } from './cdpPipe.ts';

const dir = mkdtempSync(join(tmpdir(), 'browser-engine-'));
after(() => rmSync(dir, { recursive: true, force: true, maxRetries: 5 }));

test('a browser answers over its pipe until all browsers are closed', async () => {
  const executable = join(dir, 'browser');
  // Chromium's sandbox refuses to start as root, as which tests may run.
  writeFileSync(executable, `#!/bin/sh\nexec ${findChromium()} --no-sandbox "$@"\n`, {
    mode: 0o700,
  });
  const engine = resolveBrowserEngine(
    () => undefined,
    () => executable,
  );
  const session = await engine!.launch(browserProfileDir(dir, 'agent'));
  assert.match(String(session.version.product), /Chrome\/\d+/);
  const created = once(session.cdp, 'event');
  await session.cdp.send('Target.setDiscoverTargets', { discover: true });
  assert.match(JSON.stringify(await created), /"method":"Target.targetCreated"/);
  await assert.rejects(session.cdp.send('No.such'), /^CdpError: No\.such: '?No.such/);
  await closeAllBrowserSessions();
  assert.throws(() => process.kill(session.pid!, 0), /ESRCH/);
  await assert.rejects(session.cdp.send('Browser.getVersion'), /pipe disconnected/);
});

test('launching a browser that does not exist fails', async () => {
  const missing = new PipeChromiumEngine('managed-chromium', join(dir, 'missing'));
  await assert.rejects(missing.launch(dir), /pipe disconnected/);
});

test('messages are put together, however the pipe splits them', async () => {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const cdp = new CdpPipeConnection(input, output);
  const events: unknown[] = [];
  cdp.on('event', (event) => events.push(event));
  const call = cdp.send('A.b');
  assert.equal(String(input.read()), '{"id":1,"method":"A.b","params":{}}\0');
  const umlaut = Buffer.from(
    '{"method":"E.1","params":{"a":"ü"}}\0rubbish\0{"method":"E.2"}\0{"id":1,',
  );
  const cut = umlaut.indexOf('ü') + 1;
  output.write(umlaut.subarray(0, cut));
  output.write(umlaut.subarray(cut));
  output.write('"result":{"c":1}}\0');
  assert.deepEqual(await call, { c: 1 });
  assert.deepEqual(events, [
    { method: 'E.1', params: { a: 'ü' } },
    { method: 'E.2', params: {} },
  ]);
});

test('the browser is started with a limited scale factor, and without a keyring where there is no desktop', () => {
  const scales = [1.333, 4, 1, Number.NaN].map((scale) =>
    spirelLaunchArgs(dir, scale, 'darwin', {}).find((arg) => arg.includes('scale')),
  );
  const flag = '--force-device-scale-factor=';
  assert.deepEqual(scales, [`${flag}1.33`, `${flag}3`, undefined, undefined]);
  const hasBasic = (env: NodeJS.ProcessEnv) =>
    spirelLaunchArgs(dir, 1, 'linux', env).includes('--password-store=basic');
  assert.deepEqual([hasBasic({}), hasBasic({ XDG_CURRENT_DESKTOP: 'X' })], [true, false]);
  for (const id of ['', 'a.b', '../x', 'a'.repeat(65)]) {
    assert.throws(() => browserProfileDir(dir, id), /^Error: Invalid browser profile id: "/);
  }
});
