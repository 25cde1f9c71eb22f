import type { WcvGuestEvent, WcvTabSnapshot } from '../src/builtinBrowser/tabs/messages.ts';
import type { Hub } from './hub.ts';

export type Slot = Record<'x' | 'y' | 'width' | 'height', number>;

/** The built-in browser as a Hub page uses it: its calls, and the events of its tabs. */
export class BrowserPage {
  readonly hub: Hub;
  readonly id: number;

  private constructor(hub: Hub, id: number) {
    this.hub = hub;
    this.id = id;
  }

  /** For the Hub page in the window with the index, in the order in which they were opened. */
  static async of(hub: Hub, index = 0): Promise<BrowserPage> {
    const id = await hub.page(index);
    await hub.evaluate(
      id,
      `void (window.events = [],
        electronNative.wcvBrowser.onGuestEvent((event) => events.push(event)))`,
    );
    return new BrowserPage(hub, id);
  }

  /** Calls a function of the page's `wcvBrowser`. */
  call<Result = unknown>(name: string, ...args: unknown[]): Promise<Result> {
    return this.native(`wcvBrowser.${name}`, ...args);
  }

  /** Calls a function of the page's `electronNative`. */
  native<Result = unknown>(name: string, ...args: unknown[]): Promise<Result> {
    const list = args.map((arg) => JSON.stringify(arg) ?? 'undefined').join(', ');
    return this.hub.evaluate(this.id, `electronNative.${name}(${list})`);
  }

  acquire(tabKey: string, initialUrl?: string): Promise<WcvTabSnapshot> {
    return this.call('acquire', { tabKey, partition: 'persist:hub-browser-test', initialUrl });
  }

  /** Shows the tab in the slot, which the Hub page marks as a hole. Resolves once it has painted. */
  async show(tabKey: string, slot: Slot, options?: object): Promise<WcvTabSnapshot | null> {
    const { x, y, width, height } = slot;
    const place = `left:${x}px;top:${y}px;width:${width}px;height:${height}px`;
    const hole = `<div data-browser-hole="true" style="position:fixed;${place}"></div>`;
    await this.hub.evaluate(this.id, `void (document.body.innerHTML = ${JSON.stringify(hole)})`);
    const tab = await this.call<WcvTabSnapshot | null>('show', tabKey, slot, options);
    if (tab) await this.painted(tab.webContentsId);
    return tab;
  }

  /** Waits until a shown tab has painted. Before that, Chromium passes on no clicks. */
  async painted(guest: number): Promise<void> {
    const frame = 'new Promise((done) => requestAnimationFrame(() => done()))';
    for (let frames = 0; frames < 2; frames++) await this.hub.evaluate(guest, frame);
  }

  /** Moves the pointer over the tab until the tab gets it, which takes the Hub page's answer. */
  async pointAtTab(window: number, x: number, y: number): Promise<void> {
    const move = () => this.hub.ask('pointerMove', window, x, y);
    await this.hub.until('the tab below the pointer', async () => {
      await move();
      return (await this.hub.ask('pageAt', window, x, y)) !== this.id;
    });
    await move();
  }

  /** Waits for an event. Returns and forgets all events up to it. */
  async eventsUntil(type: string, isWanted = (_event: WcvGuestEvent) => true) {
    const events = await this.hub.until(`the event ${type}`, async () => {
      const all = await this.hub.evaluate<WcvGuestEvent[]>(this.id, 'events');
      const index = all.findIndex((event) => event.type === type && isWanted(event));
      return index < 0 ? undefined : all.slice(0, index + 1);
    });
    await this.hub.evaluate(this.id, `void events.splice(0, ${events.length})`);
    return events;
  }

  async event(type: string, isWanted?: (event: WcvGuestEvent) => boolean): Promise<WcvGuestEvent> {
    return (await this.eventsUntil(type, isWanted)).at(-1)!;
  }

  forgetEvents(): Promise<void> {
    return this.hub.evaluate(this.id, 'void events.splice(0)');
  }
}
