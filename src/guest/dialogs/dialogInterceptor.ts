import { randomBytes } from 'node:crypto';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { WebContents } from 'electron';
import { pageCall } from '../../util/pageCall.ts';
import { frameSessionsOf } from '../frameSessions.ts';
import type { PageDomain } from '../pageDomain.ts';
import { executeScriptWhenReady } from '../scripts/isolatedWorlds.ts';
import { isGuestOnBlankOrEmptyUrl } from '../urls/comparableOrigins.ts';
import type {
  InterceptorSecrets,
  MainWorldDialogConfig,
  MainWorldDialogReport,
} from './mainWorldDialogs.ts';

type Commands = ProtocolMapping.Commands;

const randomHex = (bytes: number) => randomBytes(bytes).toString('hex');

/** Injects the script that answers dialogs within a guest's pages, and reads its reports. */
export class DialogInterceptor {
  readonly #secrets: InterceptorSecrets = {
    bindingName: `__vmrDlgBind_${randomHex(16)}`,
    authToken: randomHex(32),
    controlKey: `__vmrDlgCtrl_${randomHex(32)}`,
    controlToken: randomHex(32),
  };
  readonly #guest: WebContents;
  readonly #domain: PageDomain;
  readonly #configure: () => MainWorldDialogConfig | undefined;
  #hasBinding = false;
  #scriptId: string | undefined;
  #isBindingLost = false;
  #lastSync: Promise<void> = Promise.resolve();
  /**
   * The sync that waits for the one under way. All calls meanwhile share it, since frames can cause them
   * without end.
   */
  #nextSync: Promise<void> | undefined;

  /** `configure` returns undefined while no agent is at work: then the pages keep their own dialogs. */
  constructor(
    guest: WebContents,
    domain: PageDomain,
    configure: () => MainWorldDialogConfig | undefined,
  ) {
    this.#guest = guest;
    this.#domain = domain;
    this.#configure = configure;
  }

  /** Installs, updates or removes the script, one sync after the other. Never rejects. */
  sync(): Promise<void> {
    this.#nextSync ??= this.#lastSync.then(() => {
      this.#nextSync = undefined;
      return this.#sync();
    });
    this.#lastSync = this.#nextSync;
    return this.#nextSync;
  }

  /** Called when the page may have moved to another renderer process, which lacks the binding. */
  renewBinding(): Promise<void> {
    this.#isBindingLost = true;
    return this.sync();
  }

  /** Called when the debugger session has ended, and with it the script and the binding. */
  forgetSession(): void {
    this.#hasBinding = false;
    this.#scriptId = undefined;
  }

  /** Called before the guest is closed. */
  dispose(): void {
    void this.#removeScript();
    void this.#removeBinding();
  }

  /** Reads a call of the binding. Undefined unless it comes from the injected script. */
  read({ name, payload }: { name: string; payload: string }): MainWorldDialogReport | undefined {
    if (name !== this.#secrets.bindingName) return undefined;
    try {
      const report: MainWorldDialogReport | null = JSON.parse(payload);
      return report?.token === this.#secrets.authToken ? report : undefined;
    } catch {
      return undefined;
    }
  }

  async #sync(): Promise<void> {
    if (this.#guest.isDestroyed()) return;
    if (this.#isBindingLost) this.#hasBinding = false;
    this.#isBindingLost = false;
    if (!this.#configure()) await this.#uninstall();
    else if (this.#domain.isEnabled) await this.#install();
  }

  async #install(): Promise<void> {
    const isCurrent = this.#domain.watch();
    const { bindingName: name } = this.#secrets;
    if (!this.#hasBinding) {
      const added = await this.#send('Runtime.addBinding', { name });
      if (added === undefined || !isCurrent()) return;
      this.#hasBinding = true;
    }
    await this.#removeScript();
    const config = this.#configure();
    if (!isCurrent() || !config) return;

    await this.#addScript(config);
  }

  async #uninstall(): Promise<void> {
    if (!this.#guest.debugger.isAttached()) return;
    await this.#removeScript();
    await this.#removeBinding();
    if (this.#guest.isDestroyed() || isGuestOnBlankOrEmptyUrl(this.#guest)) return;
    await this.#addScript(null);
    await this.#removeScript();
  }

  /** Runs the script in all present and future documents, also in frames that the page's scripts can't reach. */
  async #addScript(config: MainWorldDialogConfig | null): Promise<void> {
    const isCurrent = this.#domain.watch();
    const source = pageCall('dialogInterceptor', this.#secrets, config);
    const script = { source, runImmediately: true };
    const added = await this.#send('Page.addScriptToEvaluateOnNewDocument', script);
    if (!isCurrent()) return;
    this.#scriptId = added?.identifier;
    if (!this.#scriptId) await this.#runInPage(source);
  }

  async #removeScript(): Promise<void> {
    const identifier = this.#scriptId;
    this.#scriptId = undefined;
    if (identifier) await this.#send('Page.removeScriptToEvaluateOnNewDocument', { identifier });
  }

  async #removeBinding(): Promise<void> {
    const hadBinding = this.#hasBinding;
    this.#hasBinding = false;
    const { bindingName: name } = this.#secrets;
    if (hadBinding) await this.#send('Runtime.removeBinding', { name });
  }

  /** Where the session can't inject scripts into new documents, at least the current one gets it. */
  async #runInPage(code: string): Promise<void> {
    if (this.#guest.isDestroyed() || isGuestOnBlankOrEmptyUrl(this.#guest)) return;
    await executeScriptWhenReady(this.#guest, code).catch(() => {});
  }

  /** Resolves with undefined if the page is gone or refuses. */
  #send<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']) {
    const answer = frameSessionsOf(this.#guest).send('', method, ...params);
    return answer.catch(() => undefined);
  }
}
