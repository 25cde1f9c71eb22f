import { PageDomain } from '../../guest/pageDomain.ts';
import { within } from '../../util/within.ts';
import { getHubCatcherView } from '../../windows/registry.ts';
import type { StackedTab } from './stackedTab.ts';

/** A tab's side of the one protocol session that all share who work on its page. */
export class ProtocolSession {
  readonly #tab: StackedTab;
  readonly #domain: PageDomain;
  /** The page believes to have the keyboard. */
  readonly focusEmulation: PageSwitch;
  /** Windows with a catcher repeat the page's own drags, since the pointer never reaches it there. */
  readonly dragInterception: PageSwitch;

  constructor(tab: StackedTab) {
    const { entry, controller } = tab;
    this.#tab = tab;
    this.#domain = new PageDomain(entry.guest, controller.pageEnableTimeoutMs);
    this.focusEmulation = new PageSwitch(this, 'Emulation.setFocusEmulationEnabled');
    this.dragInterception = new PageSwitch(this, 'Input.setInterceptDrags');
  }

  get isAttached(): boolean {
    return this.#domain.isEnabled;
  }

  /** A page that never had a document takes no command. */
  get hasDocument(): boolean {
    const { guest } = this.#tab.entry;
    return !guest.isDestroyed() && guest.getURL().trim() !== '';
  }

  /** Begins the session if need be, and asks for everything the tab needs of it. Never fails. */
  async attach(): Promise<void> {
    if (this.#tab.entry.crashed || !this.hasDocument) return;
    await this.#domain.enable();
    await this.syncFileChoosers();
    await this.syncFocusEmulation();
    await this.syncDragInterception();
  }

  /** The command's answer; nothing where no page is there to take it. */
  async send(method: string, params?: object): Promise<unknown> {
    if (!this.hasDocument) return undefined;
    return this.inTime(this.#prepareAndSend(method, params));
  }

  sendNow(method: string, params?: object): Promise<unknown> {
    return this.inTime(this.#tab.entry.guest.debugger.sendCommand(method, params));
  }

  /** Fails if the page stands still. */
  async inTime<Result>(work: Promise<Result>): Promise<Result> {
    const done = work.then((result) => ({ result }));
    const inTime = await within(this.#tab.controller.commandTimeoutMs, done);
    if (!inTime) throw new Error('The page does not answer');
    return inTime.result;
  }

  async #prepareAndSend(method: string, params?: object): Promise<unknown> {
    const { entry, viewport } = this.#tab;
    await this.attach();
    // Points and pictures are meant for the size that the page believes to have.
    await viewport.sync();
    return entry.guest.isDestroyed() ? undefined : this.sendNow(method, params);
  }

  /** `isHandedOn`: the session outlives its renderer, and the next one has what was asked of it. */
  forget(isHandedOn: boolean): void {
    this.#domain.reset();
    this.focusEmulation.forget(isHandedOn);
    this.dragInterception.forget(isHandedOn);
  }

  /** The page may end at any moment. */
  async syncFileChoosers(): Promise<void> {
    const { entry, controller } = this.#tab;
    const { guest } = entry;
    if (guest.isDestroyed() || !guest.debugger.isAttached()) return;
    await this.inTime(controller.fileChooserController.syncInterception(guest)).catch(() => {});
  }

  async syncFocusEmulation(): Promise<void> {
    const { entry, pendingLeaveBlur, keepsFocus, isStreamed, stack } = this.#tab;
    if (pendingLeaveBlur || entry.crashed) return;
    const wasNeverShown = stack.hasClip && !entry.shownInVisibleClip;
    await this.focusEmulation.set(
      entry.isAgentStepActive || wasNeverShown || keepsFocus || isStreamed,
    );
  }

  async syncDragInterception(): Promise<void> {
    const { crashed, parentWindow, isAgentStepActive } = this.#tab.entry;
    if (crashed) return;
    await this.dragInterception.set(getHubCatcherView(parentWindow) !== null && !isAgentStepActive);
  }
}

/** Something that a page is told on a change only. What was never on is never switched off. */
class PageSwitch {
  readonly #session: ProtocolSession;
  readonly #method: string;
  /** Null: it was sent once, and what is in effect since a crash isn't known. */
  #state: boolean | null | undefined;
  #latest: symbol | undefined;

  constructor(session: ProtocolSession, method: string) {
    this.#session = session;
    this.#method = method;
  }

  get state(): boolean | null | undefined {
    return this.#state;
  }

  async set(enabled: boolean): Promise<void> {
    const before = this.#state === undefined ? false : this.#state;
    if (!this.#session.isAttached || before === enabled) return;
    const sent = Symbol();
    this.#latest = sent;
    this.#state = enabled;
    try {
      await this.#session.sendNow(this.#method, { enabled });
    } catch {
      if (this.#latest === sent) this.#state = before;
    }
  }

  forget(isHandedOn: boolean): void {
    this.#state = isHandedOn && this.#state !== undefined ? null : undefined;
    this.#latest = undefined;
  }
}
