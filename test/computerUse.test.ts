import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APPS, MacHub } from './macHub.ts';

test('an agent sees the Mac and types, through a helper that is started for it', async (t) => {
  const mac = await MacHub.start(t);
  const { programs } = mac;
  const { message } = await mac.hub.until('a subscription', () => mac.calls('subscribe')[0]);
  const { mainDisplay, grants, helperVersion } = message.hello;
  assert.deepEqual([mainDisplay.widthPoints, helperVersion], [1512, '1.0']);
  assert.deepEqual(grants, { accessibility: true, screenRecording: true });
  // The greeting above already carries grants and a version, yet no start of the helper is listed
  // until a request comes.
  assert.deepEqual(programs.starts(programs.helper), []);

  const actions = [
    { type: 'COMPUTER_ACTION_TYPE_SCREENSHOT' },
    { type: 'COMPUTER_ACTION_TYPE_TYPE', text: 'a\u2028b' },
  ];
  const { ok, blobs } = await mac.ask('first', actions);
  assert.deepEqual([ok, blobs.length, blobs[0].mimeType], [true, 1, 'image/png']);
  // Some line readers take U+2028 for a line end, so the text must arrive whole, within a single
  // request.
  assert.deepEqual(programs.requests('type'), [
    {
      op: 'type',
      text: 'a\u2028b',
      allowed_bundle_ids: [...APPS],
      actor: { id: 'agent', color_index: 6 },
    },
  ]);
  const [start] = programs.starts(programs.helper);
  // The names are compared as a whole, so a further variable that leaks into the helper's
  // environment fails the test.
  assert.deepEqual(Object.keys(start!.env).sort(), ['HOME', 'LANG', 'PATH', 'TMPDIR']);
  assert.deepEqual(start!.args.slice(0, 3), ['serve', '--hub-pid', String(mac.hub.process.pid)]);

  process.kill(start!.pid, 'SIGKILL');
  // A process that a signal ends has no exit code, hence `null`. Waiting for this line ensures
  // that the second request meets a Hub that knows of the loss.
  await mac.hub.until('its end', () => mac.hub.output.includes('exited (code=null'));
  assert.equal((await mac.ask('second', actions)).ok, true);
  await mac.hub.quit();
});

test('the user can stop the agents while their language server is away', async (t) => {
  const mac = await MacHub.start(t);
  const { hub, programs } = mac;
  const page = await hub.page();
  await hub.until('a subscription', () => mac.calls('subscribe')[0]);
  await mac.ask('first', [{ type: 'COMPUTER_ACTION_TYPE_TYPE', text: 'a' }]);
  const { pid = 0 } = hub.serverEvents().find((event) => event.event === 'start') ?? {};
  process.kill(pid, 'SIGKILL');
  await hub.until('its end', () => hub.output.includes('Language server crashed'));
  await hub.evaluate(page, 'vmrComputerPreview.stopAll()');
  // The answer to the page doesn't wait for the helper.
  const abort = await hub.until('the abort', () => programs.requests('abort')[0]);
  assert.deepEqual(abort, { op: 'abort' });
  await hub.quit();
});

test("a packaged Hub ignores the developers' switch for computer use", async (t) => {
  const mac = await MacHub.start(t, { flag: 'false' });
  // That something did not happen can be told only once the Hub has ended and its records are
  // complete.
  await mac.hub.quit();
  assert.deepEqual(mac.programs.starts(mac.programs.helper, 'probe'), []);
  assert.doesNotMatch(mac.hub.output, /ComputerActuator/);
});
