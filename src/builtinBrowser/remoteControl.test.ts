import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, type TestContext, test } from 'node:test';
import { startShell } from '../../test/shell.ts';
import { openTabWindow } from '../../test/tabWindow.ts';
import {
  acknowledgeRemoteControlCommand,
  dispatchWcvRemoteControlCommand,
  pushCursorState,
} from './remoteControl.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

const failed = (error: string, errorCode = 'FAILED_PRECONDITION') => ({
  ok: false,
  errorCode,
  error,
});

async function openWatchedTab(t: TestContext) {
  const opened = openTabWindow(t);
  const { registry, page, acquire } = opened;
  const { guest } = await acquire('a');
  const sent = t.mock.method(page, 'send', () => {});
  const command = (deadlineMs?: number) =>
    dispatchWcvRemoteControlCommand('a', 'STOP', registry, deadlineMs);
  const lastRequestId = () => {
    const [channel, message] = sent.mock.calls.at(-1)!.arguments as [string, { requestId: string }];
    const { requestId, ...rest } = message;
    assert.equal(channel, 'wcv:remote-control-command');
    assert.deepEqual(rest, { command: 'STOP', tabKey: 'a' });
    return requestId;
  };
  const acknowledge = (answer: object, by = page) =>
    acknowledgeRemoteControlCommand(by, { requestId: lastRequestId(), ...answer });
  return { ...opened, guest, command, acknowledge };
}

test('only the Hub page that owns the tab can acknowledge a command to stop the agent', async (t) => {
  const { registry, guest, command, acknowledge } = await openWatchedTab(t);
  const stopped = command();
  assert.equal(acknowledge({ ok: true }, guest), false);
  assert.equal(acknowledge({ ok: true }), true);
  assert.equal(acknowledge({ ok: true }), false);
  assert.deepEqual(await stopped, { ok: true });
  for (const [error, expected] of [
    ['Busy', 'Busy'],
    ['', 'Remote-control command failed'],
  ]) {
    const refused = command();
    acknowledge({ ok: false, error });
    assert.deepEqual(await refused, failed(expected!));
  }
  assert.throws(() => acknowledge({ ok: 1 }), {
    message: 'Invalid WCV remote-control command ack',
  });
  assert.deepEqual(await command(20), failed('Timed out', 'DEADLINE_EXCEEDED'));
  registry.dispose('a');
  assert.deepEqual(await command(), failed('Cannot dispatch command'));
});

test('a command fails when its Hub page crashes or its window closes', async (t) => {
  for (const [error, act] of [
    ['Window closed', ({ window }) => window.destroy()],
    ['Renderer closed', ({ page }) => page.forcefullyCrashRenderer()],
  ] as [string, (tab: Awaited<ReturnType<typeof openWatchedTab>>) => void][]) {
    const tab = await openWatchedTab(t);
    // A crash may take its time to be noticed.
    const open = tab.command(60_000);
    act(tab);
    assert.deepEqual(await open, failed(error));
  }
});

test("viewers see the agent's cursor until its tab crashes or its Hub page reloads", async (t) => {
  const { registry, controller, window, guest } = await openWatchedTab(t);
  const entry = registry.getEntry('a')!;
  const seen: string[] = [];
  registry.onAgentCursorChanged(() => seen.push(JSON.stringify(entry.agentCursor)));
  const state = { active: true, x: 1, y: 2.5, phase: 'typing', clickSeq: 0, label: 'Agent' };
  const bad = [
    ...[{ phase: 'dancing' }, { clickSeq: -1 }, { clickSeq: 1.5 }, { x: Number.NaN }],
    { intent: 'a'.repeat(513) },
  ];
  for (const part of bad) {
    assert.throws(() => pushCursorState(registry, 'a', { ...state, ...part }), {
      message: 'Invalid WCV cursor state',
    });
  }
  const { label, ...rest } = state;
  pushCursorState(registry, 'a', { label, more: 1, ...rest });
  controller.stackOf(window).forgetHubPage('hub-reload');
  assert.deepEqual(seen.splice(0), [JSON.stringify(state), 'null']);

  pushCursorState(registry, 'a', state);
  const gone = once(guest, 'render-process-gone');
  guest.forcefullyCrashRenderer();
  await gone;
  pushCursorState(registry, 'a', state);
  assert.equal(entry.agentCursor, null);
});
