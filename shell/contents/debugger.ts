import type { Protocol } from 'devtools-protocol';
import type { Commands, Session } from '../engine/devtools.ts';
import { Offered } from '../offered.ts';
import type { Page } from '../page/page.ts';
import { SECRET } from '../page/pageScripts.ts';
import type { PageInput } from './input.ts';

type Offers = Pick<Electron.Debugger, 'attach' | 'detach' | 'isAttached' | 'sendCommand'>;

/** The application's own protocol session of a page, with those that hang below it. */
export class Debugger extends Offered implements Offers {
  #page: Page;
  #input: PageInput;
  #session: Promise<Session> | undefined;
  #children = new Map<string, { session: Session; frameId: string }>();
  /** Ids of sessions in whose process the application chooses files itself, "" for its first one. */
  #choosesFiles = new Set<string>();
  /** The shell's own scripts ask by a dialog, which is none of the application's business. */
  #isShellAsking = false;

  constructor(page: Page, input: PageInput) {
    super();
    this.#page = page;
    this.#input = input;
    for (const end of ['closed', 'crashed'] as const) page.on(end, () => this.detach());
  }

  attach(version = '1.3'): void {
    if (this.#session) throw new Error('Debugger is already attached to the target');
    if (!/^1\.[0-3]$/.test(version)) throw new Error('Requested protocol version is not supported');
    const opening = this.#page.openSession();
    this.#session = opening;
    opening.then(
      (session) => this.#session === opening && this.#forward(session),
      // Nothing was ever there to attach to.
      () => {},
    );
  }
  isAttached(): boolean {
    return this.#session !== undefined;
  }
  /** Also the shell's own doing, when somebody else needs the page or it has ended. */
  detach(): void {
    if (!this.#session) return;
    this.#session.then((session) => this.#page.closeSession(session)).catch(() => {});
    this.#session = undefined;
    this.#children.clear();
    this.#choosesFiles.clear();
    this.emit('detach', {}, 'target closed');
  }

  async sendCommand(method: string, params: object = {}, sessionId = ''): Promise<unknown> {
    if (this.#session && !sessionId && !this.#input.offer(method, params)) return {};
    if (method === 'Page.handleJavaScriptDialog' && this.#isShellAsking) {
      throw new Error('No dialog is showing');
    }
    const session = await this.#session;
    const target = sessionId ? this.#children.get(sessionId)?.session : session;
    if (!target) throw new Error('No target available');
    const result = await target.send(method as keyof Commands, params as never);
    if (method === 'Page.setInterceptFileChooserDialog') {
      if ((params as { enabled: boolean }).enabled) this.#choosesFiles.add(sessionId);
      else this.#choosesFiles.delete(sessionId);
    }
    return result;
  }

  /** Whether the application answers where a document asks for files, named by its process's frame. */
  choosesFilesOf(frameId: string | undefined): boolean {
    if (!frameId) return this.#choosesFiles.has('');
    const child = [...this.#children].find(([, one]) => one.frameId === frameId);
    return child !== undefined && this.#choosesFiles.has(child[0]);
  }

  #forward(session: Session, id = ''): void {
    session.deliver = this.#page.sessions.order.run;
    session.onEvery((method, params) => {
      if (this.#isShellsQuestion(method, params)) return;
      if (method === 'Target.attachedToTarget') {
        const { sessionId, targetInfo } = params as Protocol.Target.AttachedToTargetEvent;
        const child = session.child(sessionId);
        this.#children.set(sessionId, { session: child, frameId: targetInfo.targetId });
        this.#forward(child, sessionId);
      } else if (method === 'Target.detachedFromTarget') {
        const { sessionId } = params as Protocol.Target.DetachedFromTargetEvent;
        this.#children.get(sessionId)?.session.close('The target is gone');
        this.#children.delete(sessionId);
        this.#choosesFiles.delete(sessionId);
      }
      this.emit('message', {}, method, params, id);
    });
  }

  #isShellsQuestion(method: string, params: object): boolean {
    if (method === 'Page.javascriptDialogOpening') {
      const { message } = params as Protocol.Page.JavascriptDialogOpeningEvent;
      this.#isShellAsking = message.startsWith(SECRET);
      return this.#isShellAsking;
    }
    if (method !== 'Page.javascriptDialogClosed' || !this.#isShellAsking) return false;
    this.#isShellAsking = false;
    return true;
  }
}
