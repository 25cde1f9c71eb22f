import assert from 'node:assert/strict';
import { after, afterEach, test } from 'node:test';
import { create } from '@bufbuild/protobuf';
import { ScriptExecutable } from '../../../standins/desktop/scriptExecutable.ts';
import { action, cleanUpDesktops, desktop, seen } from '../../../test/computer.ts';
import { until } from '../../../test/until.ts';
import { ActuatorLimitsSchema } from '../../actuator/proto/gen/actuator_pb.js';
import { ComputerResultSchema } from '../../actuator/proto/gen/computer_payload_pb.js';
import type { ScriptModeRunner } from './execution.ts';
import { attachScriptScreenshots } from './result.ts';
import { ScriptRunner } from './runner.ts';

const executable = new ScriptExecutable();
after(() => executable[Symbol.dispose]());
afterEach(cleanUpDesktops);

const log: string[] = [];
const runner = () =>
  new ScriptRunner({
    binaryPath: executable.path,
    log: (event, fields) => log.push(event, ...Object.values(fields).map(String)),
  });
const script: ScriptModeRunner = { run: (...args) => runner().run(...args) };
const notes = { allowedBundleIds: ['example.notes'] };

test('a script works in an app beside the user, and returns what it found', async () => {
  const { surface, request, answer, subscribe, activities } = await desktop({ script });
  assert.ok(subscribe.hello);
  request('a 1', {
    ...notes,
    captureAfter: true,
    axSnapshotAfter: true,
    script: `
      const { appId } = await desktop.bindApp({ app: 'Notes' });
      const { text } = await desktop.axSnapshot({ app: appId });
      const [ref] = text.split(' ');
      const { bounds } = await desktop.axPress({ ref });
      await desktop.windowScreenshot({ app: appId, name: 'pressed' });
      return { appId, ref, width: bounds.width };`,
  });
  const { result, blobs } = await answer('a 1');
  assert.equal(result.error, '');
  const value = { appId: 'example.notes', ref: 's1:e1', width: 80 };
  assert.deepEqual(JSON.parse(result.scriptValueJson), value);
  assert.deepEqual(
    result.completedOps.map(({ seq, method, app, status }) => `${seq} ${method} ${app} ${status}`),
    ['bindApp', 'axSnapshot', 'axPress', 'windowScreenshot'].map(
      (method, index) => `${index + 1} ${method} example.notes ok`,
    ),
  );
  assert.deepEqual(
    blobs.map(({ name }) => name),
    ['window_screenshot', 'script_screenshot_1'],
  );
  const [shot] = result.extraScreenshots;
  assert.deepEqual([shot?.name, shot?.blobIndex, shot?.widthPx], ['pressed', 1, 800]);
  assert.match(result.axSnapshotText, /^s2:e1 button/);
  assert.equal(surface.names.includes('capture'), false);
  assert.equal(activities.filter(({ kind }) => kind === 'done').length, 1);
});

test('a script may catch a stale ref, but not a refusal of the desktop', async () => {
  const { run } = await desktop({ script });
  const caught = await run('a 1', {
    ...notes,
    script: `
      try {
        await desktop.axPress({ ref: 's9:e1' });
      } catch ({ desktopCode }) {
        return desktopCode;
      }`,
  });
  assert.equal(caught.scriptValueJson, '"STALE_REF"');
  const uncaught = await run('a 2', {
    ...notes,
    script: "await desktop.axPress({ ref: 's9:e1' })",
  });
  assert.match(uncaught.error, /^STALE_REF: take a new snapshot\nError: /);
  const click = "try { await desktop.clickRef({ ref: 's9:e1' }) } catch {}";
  const refused = await run('a 3', { ...notes, script: click });
  assert.equal(refused.errorCode, 'FOREGROUND_NOT_DECLARED');
  assert.equal(refused.completedOps.length, 1);
  const pair = { script: 'return 1', actions: [action('CLICK')] };
  assert.match((await run('a 4', pair)).error, /must not also carry actions/);
});

test('a Stop kills a script in the middle of a click, and shows nothing of the desktop', async () => {
  const { surface, registration, request, answer, journal } = await desktop({ script });
  surface.onCall = ({ name }) => (name === 'click' ? new Promise(() => {}) : undefined);
  const source = `
    await desktop.screenshot();
    await desktop.click({ x: 1, y: 1 });
    await desktop.typeText({ text: 'secret' });`;
  request('a 1', { ...seen, foreground: true, captureAfter: true, script: source });
  await until('the click', () => surface.names.includes('click'));
  await registration.stop();
  const { result, blobs } = await answer('a 1');
  assert.equal(result.errorCode, 'USER_STOP');
  assert.deepEqual(
    result.completedOps.map(({ method, status }) => `${method} ${status}`),
    ['screenshot ok', 'click INTERRUPTED'],
  );
  assert.deepEqual([blobs, result.extraScreenshots, result.focusedAppName], [[], [], '']);
  assert.deepEqual(journal().slice(1), [
    'USER_STOP user Stop @time',
    'a 1: USER_STOP',
    'USER_RESUME stop handled; the LS ends the turn',
  ]);
  assert.equal(surface.names.includes('text'), false);
  assert.doesNotMatch(log.join('\n'), /secret|desktop\./);
});

test("a script's points refer to the display that it saw last", async () => {
  const { surface, run } = await desktop({ script });
  const look = 'await desktop.screenshot(); await desktop.click({ x: 1, y: 1 });';
  const fields = { ...seen, foreground: true };
  surface.onCall = ({ name }) => {
    if (name === 'click') surface.description.mainDisplay.widthPoints += 100;
  };
  assert.equal((await run('a 1', { ...fields, script: look })).error, '');
  assert.equal((await run('a 2', { ...fields, script: look })).errorCode, 'GEOMETRY_CHANGED');
  const fresh = { ...notes, foreground: true, script: look + look };
  assert.equal((await run('a 3', fresh)).error, '');
  surface.onCall = ({ name }) => {
    const change = () => {
      surface.description.mainDisplay.widthPoints += 100;
    };
    if (name === 'capture') setImmediate(change);
  };
  assert.equal((await run('a 4', fresh)).errorCode, 'GEOMETRY_CHANGED');
});

test('a script that ends while it acts leaves nothing running', async () => {
  const scripts = runner();
  const { surface, run } = await desktop({ script: scripts });
  surface.onCall = ({ name }) => {
    if (name !== 'bindApp') return undefined;
    // A short time limit might pass before the script acts.
    scripts.abort('SCRIPT_TIMEOUT', 'too late');
    return new Promise(() => {});
  };
  const timedOut = await run('a 1', {
    ...notes,
    script: "await desktop.bindApp({ app: 'Notes' })",
  });
  assert.equal(timedOut.error, 'too late');
  assert.equal(timedOut.errorCode, 'SCRIPT_TIMEOUT');
  assert.equal(timedOut.completedOps[0]?.status, 'INTERRUPTED');
  surface.onCall = undefined;
  const bind = { ...notes, actions: [action('BIND_APP', { app: 'Notes' })] };
  assert.equal((await run('a 2', bind)).ok, true);
});

test('an agent whose script ends with its lease is not listed any more', async () => {
  const { surface, registration, request, answer, lease } = await desktop({ script });
  lease('a', true);
  const source = "await desktop.bindApp({ app: 'Notes' }); await desktop.sleep({ ms: 5000 })";
  request('a 1', { ...notes, script: source });
  await until('the bound app', () => surface.names.includes('bindApp'));
  lease('a', false);
  assert.equal((await answer('a 1')).failed, 'ABANDONED');
  assert.deepEqual(registration.state().agents, []);
});

test('scripts are refused where there are none, and announced once there are', async () => {
  let available = false;
  const { ls, registration, run } = await desktop({
    script: { ...script, available: () => available },
  });
  const refused = await run('a 1', { script: 'return 1' });
  assert.match(refused.error, /^ACTION_FAILED: this VMR Hub does not run desktop scripts/);
  available = true;
  await registration.refreshHello();
  await ls.next('update');
  assert.equal((await run('a 2', { script: 'return 1' })).scriptValueJson, '1');
  const long = await run('a 3', { script: `//${'x'.repeat(65_535)}` });
  assert.match(long.error, /the script is 65537 bytes \(max 65536\)/);
  const large = await run('a 4', { script: "return 'x'.repeat(262_143)" });
  assert.match(large.error, /^SCRIPT_ERROR: the return value is 262145 bytes as JSON/);
});

test('if there are too many screenshots for one answer, it has the latest that the server takes', () => {
  const data = new Uint8Array(1000);
  const blob = { name: 'screenshot', mimeType: 'image/png', data, widthPx: 8, heightPx: 6 };
  const widths: Record<string, number> = { a: 8, b: 8, c: 8, wide: 9 };
  const screenshots = Object.entries(widths).map(([name, widthPx]) => {
    return { name, blob: { ...blob, widthPx }, appId: '' };
  });
  const narrow = { maxBlobDimensionPx: 8 };
  for (const [frame, firstIndex, limits, expected] of [
    [blob, 1, { ...narrow, maxFulfillBytes: 3000 }, ['c']],
    [undefined, 0, { ...narrow, maxFulfillBytes: 3000 }, ['b', 'c']],
    [blob, 1, { maxBlobs: 3 }, ['c', 'wide']],
    [blob, 1, { ...narrow, maxPayloadBytes: 30 }, ['b', 'c']],
  ] as const) {
    const output = { result: create(ComputerResultSchema), blob: frame, extraBlobs: [] };
    attachScriptScreenshots(output, screenshots, create(ActuatorLimitsSchema, limits));
    const { extraScreenshots } = output.result;
    assert.deepEqual(
      extraScreenshots.map(({ name }) => name),
      expected,
    );
    assert.equal(extraScreenshots[0]?.blobIndex, firstIndex);
    assert.equal(output.extraBlobs.length, expected.length);
  }
});

test('a final screenshot that the server would refuse does not cost the answer', async () => {
  const { ls, run, reconnect, registration } = await desktop({ script });
  ls.ack = { actuatorTypeCompatible: true, limits: { maxBlobBytes: 1 } };
  await reconnect();
  await until('the new stream', () => registration.state().connected);
  const result = await run('a 1', {
    ...seen,
    foreground: true,
    captureAfter: true,
    script: 'return 1',
  });
  assert.deepEqual([result.scriptValueJson, result.screenshotWidthPx], ['1', 0]);
});

test('a call that returns after its script has ended does not take the pointer', async (t) => {
  const scripts = runner();
  const { surface, registration, request, answer, run, lease } = await desktop({ script: scripts });
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  const lookAgain = () => {
    surface.onDescribe = undefined;
    setImmediate(() => {
      scripts.abort('SCRIPT_TIMEOUT', 'too late');
      t.mock.timers.enable({ apis: ['setTimeout'] });
      setImmediate(() => {
        t.mock.timers.tick(3000);
        t.mock.timers.reset();
      });
    });
    return held;
  };
  // After a screenshot of the display the next call describes the surface anew.
  surface.onCall = () => {
    surface.onDescribe = lookAgain;
  };
  const source = 'await desktop.screenshot(); await desktop.click({ x: 1, y: 1 })';
  request('a 1', { ...seen, foreground: true, script: source });
  assert.equal((await answer('a 1')).result.errorCode, 'SCRIPT_TIMEOUT');
  surface.onCall = undefined;
  await until('agents at rest', () => !registration.state().agentActive);
  lease('', false);
  await until('an empty list of agents', () => registration.state().agents.length === 0);
  letGo();
  const click = { ...seen, actions: [action('CLICK')] };
  assert.equal((await run('b 1', click)).error, '');
  assert.deepEqual(surface.names, ['capture', 'click']);
  const agents = registration.state().agents.map(({ actor }) => actor.id);
  assert.deepEqual(agents, ['b']);
});
