import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { JsonValue } from '@bufbuild/protobuf';
import { DesktopPrograms } from '../standins/desktop/program.ts';
import type { ServerEvent } from '../standins/languageServer/script.ts';
import { commandServer } from '../standins/languageServer/scriptedServer.ts';
import { Hub } from './hub.ts';

const FLAG = 'enable-vmr-hub-cua-macos';
const APP = 'example.notes';

/** A packaged Hub on a Mac, and the agent that its language server lets use that Mac. */
class MacHub {
  readonly programs = new DesktopPrograms();
  hub!: Hub;

  static async start(t: TestContext, flag = 'true'): Promise<MacHub> {
    const mac = new MacHub();
    mac.hub = new Hub({
      store: { [FLAG]: flag },
      settings: { platform: 'darwin', packaged: true, resourcesPath: mac.programs.dir },
      // The first lets a packaged Hub find its language server here.
      env: { VMR_DEV_HOST: '1', VMR_ENABLE_CUA: '1', LANG: 'C', TMPDIR: '/tmp' },
    });
    t.after(() => {
      mac.hub.process.kill();
      mac.programs[Symbol.dispose]();
    });
    await mac.hub.page();
    return mac;
  }

  calls(name: string) {
    const isCall = (event: ServerEvent) => event.event === 'actuator' && event.call === name;
    return this.hub.serverEvents().filter(isCall) as Extract<ServerEvent, { event: 'actuator' }>[];
  }

  /** Waits for the agent's answer. */
  async ask(requestId: string, actions: { type: string; text?: string }[]) {
    const port = this.hub.serverEvents().find((event) => event.event === 'port')?.port ?? 0;
    const payload: JsonValue = {
      '@type': 'type.googleapis.com/ryx.computer_payload_pb.ComputerRequest',
      actions: actions as JsonValue[],
      allowedBundleIds: [APP],
    };
    const request = { requestId, rillowId: 'agent', rootConversationId: 'root', payload };
    await commandServer(port, { do: 'actuate', actuatorType: 'computer', request });
    const { message } = await this.hub.until('an answer', () =>
      this.calls('fulfill').find((call) => call.message.requestId === requestId),
    );
    return { ...message.payload, blobs: message.blobs };
  }
}

test('an agent sees the Mac and types, through a helper that is started for it', async (t) => {
  const mac = await MacHub.start(t);
  const { programs } = mac;
  const { message } = await mac.hub.until('a subscription', () => mac.calls('subscribe')[0]);
  const { mainDisplay, grants, helperVersion } = message.hello;
  assert.deepEqual([mainDisplay.widthPoints, helperVersion], [1512, '1.0']);
  assert.deepEqual(grants, { accessibility: true, screenRecording: true });
  assert.deepEqual(programs.starts(), []);

  const actions = [
    { type: 'COMPUTER_ACTION_TYPE_SCREENSHOT' },
    { type: 'COMPUTER_ACTION_TYPE_TYPE', text: 'a\u2028b' },
  ];
  const { ok, blobs } = await mac.ask('first', actions);
  assert.deepEqual([ok, blobs.length, blobs[0].mimeType], [true, 1, 'image/png']);
  assert.deepEqual(programs.requests('type'), [
    {
      ...{ op: 'type', text: 'a\u2028b', allowed_bundle_ids: [APP] },
      actor: { id: 'agent', color_index: 6 },
    },
  ]);
  const [start] = programs.starts();
  assert.deepEqual(Object.keys(start!.env).sort(), ['HOME', 'LANG', 'PATH', 'TMPDIR']);
  assert.deepEqual(start!.args.slice(0, 3), ['serve', '--hub-pid', String(mac.hub.process.pid)]);

  process.kill(start!.pid, 'SIGKILL');
  assert.equal((await mac.ask('second', actions)).ok, true);
  await mac.hub.quit();
});

test('a packaged Hub takes no word from the environment for its right to the Mac', async (t) => {
  const mac = await MacHub.start(t, 'false');
  assert.deepEqual(mac.programs.starts('probe'), []);
  await mac.hub.quit();
  assert.doesNotMatch(mac.hub.output, /ComputerActuator/);
});
