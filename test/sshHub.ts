import { readFileSync, writeFileSync } from 'node:fs';
import { remoteServerProgram } from '../standins/remoteServer/program.ts';
import { Hub, type HubOptions } from './hub.ts';
import type { SshHost } from './sshHost.ts';

interface ConnectResult {
  ok: boolean;
  code?: string;
  message?: string;
}

/** An application that knows hosts in a box, and what its user does with them. */
export class SshHub extends Hub {
  constructor({ env, ...options }: HubOptions = {}) {
    const program = remoteServerProgram();
    super({
      ...options,
      env: { VELMORA_SSH_LS_VERSION: '2.0', VELMORA_SSH_LS_REMOTE_PATH: program, ...env },
    });
  }

  static override async start(options?: HubOptions): Promise<SshHub> {
    const hub = new SshHub(options);
    await hub.page();
    return hub;
  }

  /** Connects from the page of the first local window, as its host picker does. */
  async connect(host: SshHost, options: { intent?: string } = {}) {
    const configFile = host.path('config');
    writeFileSync(configFile, host.clientConfig(), { mode: 0o600 });
    const chosen = JSON.stringify({ configFile, ...options });
    const connect = `sshRemote.connect('${host.alias}', { ...${chosen}, onProgress: (text) => said.push(text) })`;
    return this.evaluate<{ result: ConnectResult; said: string[] }>(
      await this.page(),
      `(async () => { const said = []; return { result: await ${connect}, said }; })()`,
    );
  }

  /** The host's window and its page, which is signed in. */
  async hostWindow(host: SshHost): Promise<{ window: number; page: number }> {
    return this.until<{ window: number; page: number } | undefined>(
      `the page of ${host.alias}`,
      async () => {
        const window = await this.windowOf(host);
        const page = (await this.ask('pages')).find(({ url }) => url === host.pageUrl);
        if (!window || !page || page.loading) return undefined;
        const status = await this.evaluate(
          page.id,
          'document.getElementById("status")?.dataset.state',
        );
        return status === 'in' ? { window, page: page.id } : undefined;
      },
    );
  }

  /** Sends a signal to every ssh that the application runs. */
  signalSsh(signal: NodeJS.Signals): void {
    const { pid = 0 } = this.process;
    const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ');
    const isSsh = (child: string) => readFileSync(`/proc/${child}/comm`, 'utf8') === 'ssh\n';
    for (const child of children.filter(isSsh)) process.kill(Number(child), signal);
  }

  async windowOf({ alias }: SshHost): Promise<number | undefined> {
    const windows = await this.ask('windows');
    return windows.find(({ title }) => title.endsWith(`(SSH: ${alias})`))?.id;
  }

  /** The application's own page in the host's window, by its heading. */
  async ownPage(heading: string): Promise<number> {
    return this.until(heading, async () => {
      for (const { id, url, loading } of await this.ask('pages')) {
        if (loading || !url.startsWith('data:') || !url.includes(encodeURIComponent(heading)))
          continue;
        return id;
      }
      return undefined;
    });
  }

  /** Clicks a button of that page, which fills its window. */
  async press(window: number, page: number, button: string): Promise<void> {
    const links = `[...document.links].find((link) => link.text === ${JSON.stringify(button)})`;
    const { x, y, width, height } = await this.evaluate<Electron.Rectangle>(
      page,
      `${links}.getBoundingClientRect().toJSON()`,
    );
    await this.ask('click', window, x + width / 2, y + height / 2);
  }
}
