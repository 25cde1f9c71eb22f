import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { JsonObject, JsonValue } from '@bufbuild/protobuf';
import { DesktopPrograms } from '../standins/desktop/program.ts';
import type { ServerEvent } from '../standins/languageServer/script.ts';
import { commandServer } from '../standins/languageServer/scriptedServer.ts';
import { Hub } from './hub.ts';

const FLAG = 'enable-vmr-hub-cua-macos';
export const APPS = ['example.notes', 'example.browser'] as const;
export const [APP, OTHER_APP] = APPS;

interface MacOptions {
  /** The server's flag for computer use. */
  flag?: string;
  /** False: as in development, where the developers' switches take effect. */
  isPackaged?: boolean;
  env?: Record<string, string>;
  /** The permissions that the Hub has at the start. */
  grants?: { accessibility: boolean; screen: boolean };
}

/** A Hub on a Mac, and the agent that its language server lets use that Mac. */
export class MacHub {
  readonly programs = new DesktopPrograms();
  hub!: Hub;

  static async start(t: TestContext, options: MacOptions = {}): Promise<MacHub> {
    const { flag = 'true', isPackaged = true, env, grants } = options;
    const mac = new MacHub();
    const { dir } = mac.programs;
    mac.programs.installSidecar();
    // In development the Hub looks for its native programs beside these files.
    const parts = ['dist', 'icon.png', 'trayTemplate.png'];
    for (const part of isPackaged ? [] : parts) {
      symlinkSync(join(import.meta.dirname, '..', part), join(dir, part));
    }
    mac.hub = new Hub({
      store: { [FLAG]: flag },
      settings: {
        platform: 'darwin',
        exe: join(dir, 'Quorvane.app/Contents/MacOS/Quorvane'),
        ...(grants && { grants }),
        ...(isPackaged ? { packaged: true, resourcesPath: dir } : { appPath: dir }),
      },
      // `VMR_DEV_HOST` lets a packaged Hub find its language server here.
      env: { VMR_DEV_HOST: '1', VMR_ENABLE_CUA: '1', LANG: 'C', TMPDIR: '/tmp', ...env },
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

  /** Sends an agent's desktop actions and waits for the result. `id` is the agent's conversation. */
  async ask(
    requestId: string,
    actions: { type: string; text?: string; app?: string }[],
    id = 'agent',
  ) {
    const fields = { actions: actions as JsonValue[], allowedBundleIds: [...APPS] };
    const { payload, blobs } = await this.request(requestId, 'computer', 'Computer', fields, id);
    return { ...payload, blobs };
  }

  /** Has the language server send a request, and waits for the answer. */
  async request(
    requestId: string,
    actuatorType: string,
    prefix: string,
    fields: JsonObject,
    id = 'agent',
  ) {
    const port = this.hub.serverEvents().findLast((event) => event.event === 'port')?.port ?? 0;
    const type = `type.googleapis.com/ryx.computer_payload_pb.${prefix}Request`;
    const payload: JsonObject = { '@type': type, ...fields };
    const request = { requestId, rillowId: id, rootConversationId: `root-${id}`, payload };
    await commandServer(port, { do: 'actuate', actuatorType, request });
    const { message } = await this.hub.until('an answer', () =>
      this.calls('fulfill').find((call) => call.message.requestId === requestId),
    );
    return message;
  }
}
