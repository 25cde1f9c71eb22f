import type { Commands, Session } from '../engine/devtools.ts';
import { Offered } from '../offered.ts';
import type { Page } from '../page/page.ts';
import type { PageInput } from './input.ts';

type Offers = Pick<Electron.Debugger, 'attach' | 'detach' | 'isAttached' | 'sendCommand'>;

/** The application's own protocol session of a page, with those that hang below it. */
export class Debugger extends Offered implements Offers {
  #page: Page;
  #input: PageInput;
  #session: Promise<Session> | undefined;
  #children = new Map<string, Session>();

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
    this.emit('detach', {}, 'target closed');
  }

  async sendCommand(method: string, params: object = {}, sessionId = ''): Promise<unknown> {
    if (this.#session && !sessionId && !this.#input.offer(method, params)) return {};
    const session = await this.#session;
    const target = sessionId ? this.#children.get(sessionId) : session;
    if (!target) throw new Error('No target available');
    return target.send(method as keyof Commands, params as never);
  }

  #forward(session: Session, id = ''): void {
    session.deliver = this.#page.sessions.order.run;
    session.onEvery((method, params) => {
      const { sessionId = '' } = params as { sessionId?: string };
      if (method === 'Target.attachedToTarget') {
        const child = session.child(sessionId);
        this.#children.set(sessionId, child);
        this.#forward(child, sessionId);
      } else if (method === 'Target.detachedFromTarget') {
        this.#children.get(sessionId)?.close('The target is gone');
        this.#children.delete(sessionId);
      }
      this.emit('message', {}, method, params, id);
    });
  }
}
