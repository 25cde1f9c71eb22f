import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  linuxServerUrl,
  resolveForemarkArtifactDir,
  resolveStableArtifactDir,
} from './artifacts.ts';

const answer =
  (body: string, status = 200) =>
  async () =>
    new Response(body, { status });

test('the address of a released version has its build id', async () => {
  const list = answer('[{"version":"1.0","execution_id":6},{"version":"1.0.1","execution_id":7}]');
  const folder = await resolveStableArtifactDir('1.0.1', list);
  assert.match(
    linuxServerUrl(folder, 'arm64'),
    /\/velmora-hub\/1\.0\.1-7\/unsigned\/language_server-linux-arm64$/,
  );
  await assert.rejects(resolveStableArtifactDir('1.1', list), /Release 1\.1 not found at https:/);
  await assert.rejects(resolveStableArtifactDir('1.0', answer('', 503)), {
    message: 'Failed to list releases: HTTP 503',
  });
});

test('the channel file names the newest early release', async (t) => {
  const fetch = t.mock.method(globalThis, 'fetch', answer('version: 1.10\npath: x\n'));
  assert.match(await resolveForemarkArtifactDir('x64'), /\/foremark\/1\.10$/);
  fetch.mock.mockImplementation(answer('path: x'));
  await assert.rejects(resolveForemarkArtifactDir('x64'), /No version in foremark channel file/);
});
