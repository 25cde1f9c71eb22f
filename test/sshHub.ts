import { readFileSync, writeFileSync } from 'node:fs';
import { remoteServerProgram } from '../standins/remoteServer/program.ts';
import { Hub, type HubOptions } from './hub.ts';
import type { SshHost } from './sshHost.ts';

interface ConnectResult {
  ok: boolean;
  code?: string;
  message?: string;
}

/** A running application for tests with SSH hosts, with methods for what the user does there. */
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

  /** Connects from the first local Hub page, as its host picker does. */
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

  /** Waits for the host's window, and until its page has signed in. */
  async hostWindow(host: SshHost): Promise<{ window: number; page: number }> {
    return this.until<{ window: number; page: number } | undefined>(
      `the page of ${host.alias}`,
      async () => {
        const window = await this.windowOf(host);
        const page = (await this.ask('pages')).find(({ url }) => url === host.pageUrl);
        if (!window || !page || page.loading) return undefined;
        const isIn = 'document.getElementById("status")?.dataset.state === "in"';
        // The page may be replaced just now.
        const isSignedIn = await this.evaluate(page.id, isIn).catch(() => false);
        return isSignedIn ? { window, page: page.id } : undefined;
      },
    );
  }

  /** Sends a signal to all ssh processes of the application. */
  signalSsh(signal: NodeJS.Signals): void {
    const { pid = 0 } = this.process;
    const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ');
    for (const child of children) {
      try {
        const isSsh = readFileSync(`/proc/${child}/comm`, 'utf8') === 'ssh\n';
        if (isSsh) process.kill(Number(child), signal);
      } catch {
        // This process has ended meanwhile.
      }
    }
  }

  /** The id of the host's window, if it is open. */
  async windowOf({ alias }: SshHost): Promise<number | undefined> {
    const windows = await this.ask('windows');
    return windows.find(({ title }) => title.endsWith(`(SSH: ${alias})`))?.id;
  }

  /** Waits for the disconnected page with this heading in the host's window, and returns its id. */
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

  /** Waits until a page has painted. Before that, Chromium passes on no clicks and keys. */
  async painted(page: number): Promise<void> {
    const frame = 'new Promise((done) => requestAnimationFrame(() => done()))';
    for (let frames = 0; frames < 2; frames++) await this.evaluate(page, frame);
  }

  /** Clicks a button of the disconnected page. */
  async press(window: number, page: number, button: string): Promise<void> {
    await this.painted(page);
    const links = `[...document.links].find((link) => link.text === ${JSON.stringify(button)})`;
    const { x, y, width, height } = await this.evaluate<Electron.Rectangle>(
      page,
      `${links}.getBoundingClientRect().toJSON()`,
    );
    await this.ask('click', window, x + width / 2, y + height / 2);
  }
}
