import type { TestContext } from 'node:test';
import type { JsonValue } from '@bufbuild/protobuf';
import { DesktopPrograms } from '../standins/desktop/program.ts';
import type { ServerEvent } from '../standins/languageServer/script.ts';
import { commandServer } from '../standins/languageServer/scriptedServer.ts';
import { Hub } from './hub.ts';

const FLAG = 'enable-vmr-hub-cua-macos';
export const APP = 'example.notes';

/** A packaged Hub on a Mac, and the agent that its language server lets use that Mac. */
export class MacHub {
  readonly programs = new DesktopPrograms();
  hub!: Hub;

  static async start(t: TestContext, flag = 'true'): Promise<MacHub> {
    const mac = new MacHub();
    mac.programs.installSidecar();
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
  async ask(requestId: string, actions: { type: string; text?: string; app?: string }[]) {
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
