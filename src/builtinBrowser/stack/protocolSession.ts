import { PageDomain } from '../../guest/pageDomain.ts';
import { within } from '../../util/within.ts';
import { getHubCatcherView } from '../../windows/registry.ts';
import type { StackedTab } from './stackedTab.ts';

/** The view stack's use of the tab's DevTools protocol session, of which Electron has one for each page. */
export class ProtocolSession {
  readonly #tab: StackedTab;
  readonly #domain: PageDomain;
  /** Whether the page believes that it has the keyboard focus. */
  readonly focusEmulation: PageSwitch;
  /**
   * Whether the page's own drags are intercepted: in windows with a catcher the application carries them
   * out.
   */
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

  /** Whether the page has had a document. Before that it takes no commands. */
  get hasDocument(): boolean {
    const { guest } = this.#tab.entry;
    return !guest.isDestroyed() && guest.getURL().trim() !== '';
  }

  /** Begins the session if need be, and sets all that the tab needs in it. Never rejects. */
  async attach(): Promise<void> {
    if (this.#tab.entry.crashed || !this.hasDocument) return;
    await this.#domain.enable();
    await this.syncFileChoosers();
    await this.syncFocusEmulation();
    await this.syncDragInterception();
  }

  /** Sends a command when the page is ready for it. Undefined if there is no document. */
  async send(method: string, params?: object): Promise<unknown> {
    if (!this.hasDocument) return undefined;
    return this.inTime(this.#prepareAndSend(method, params));
  }

  /** Sends a command at once. */
  sendNow(method: string, params?: object): Promise<unknown> {
    return this.inTime(this.#tab.entry.guest.debugger.sendCommand(method, params));
  }

  /** The work's result. Rejects when the page takes too long. */
  async inTime<Result>(work: Promise<Result>): Promise<Result> {
    const done = work.then((result) => ({ result }));
    const inTime = await within(this.#tab.controller.commandTimeoutMs, done);
    if (!inTime) throw new Error('The page does not answer');
    return inTime.result;
  }

  async #prepareAndSend(method: string, params?: object): Promise<unknown> {
    const { entry, viewport } = this.#tab;
    await this.attach();
    // Positions and screenshots are meant for the page at its viewport size.
    await viewport.sync();
    return entry.guest.isDestroyed() ? undefined : this.sendNow(method, params);
  }

  /**
   * The session has lost its page. `isHandedOn`: it goes on with the next renderer process, which keeps its
   * settings.
   */
  forget(isHandedOn: boolean): void {
    this.#domain.reset();
    this.focusEmulation.forget(isHandedOn);
    this.dragInterception.forget(isHandedOn);
  }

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

/** A setting of the page that is sent only when it changes. If it was never on, it isn't switched off. */
class PageSwitch {
  readonly #session: ProtocolSession;
  readonly #method: string;
  /** The last sent value; null after a crash, when the value in effect isn't known. */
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
