/*
 * Takes one `ConnectionInputs` through attach-only, failed, successful and cached look-ups,
 * against a fake fetch that counts its calls. The order matters, as each step starts from the
 * cache state that the one before left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { restoreEnvironment } from '../../test/environment.ts';
import { SSH_LS_VERSION_ENV } from './bootstrap/serverArtifacts.ts';
import { ConnectionInputs } from './connectionInputs.ts';

restoreEnvironment();

test('connects share one look-up of the release, and repeat a failed one', async () => {
  const answers = [
    Response.json([], { status: 503 }),
    Response.json([{ version: '2.1', execution_id: '7' }]),
  ];
  let lookups = 0;
  // A third request finds no answer and throws, so the last look-up must come from the cache.
  const fetch = async () => answers[lookups++] ?? assert.fail('looked up again');
  const inputs = new ConnectionInputs({ appVersion: '2.1', isForemark: false, fetch });

  assert.deepEqual((await inputs.serverFor(true)).artifacts, {
    version: '2.1',
    x64: {},
    arm64: {},
  });
  assert.equal(lookups, 0);
  // The second call starts while the first is pending, so both await one promise and use up only
  // the 503.
  const [first, second] = await Promise.all([inputs.serverFor(false), inputs.serverFor(false)]);
  assert.match(first.resolutionError ?? '', /^Could not find the Quorvane server build 2\.1: /);
  assert.equal(second, first);
  const found = await inputs.serverFor(false);
  assert.match(found.artifacts.arm64.url ?? '', /2\.1-7\/.*arm64$/);
  assert.equal(await inputs.serverFor(false), found);

  process.env[SSH_LS_VERSION_ENV] = '..';
  await assert.rejects(inputs.serverFor(true), { code: 'INSTALL_FAILED' });
});
