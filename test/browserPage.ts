import type { WcvGuestEvent, WcvTabSnapshot } from '../src/builtinBrowser/tabs/messages.ts';
import type { Hub } from './hub.ts';

/** The built-in browser as a Hub page has it: the page's calls, and what it hears of its tabs. */
export class BrowserPage {
  readonly hub: Hub;
  readonly id: number;

  private constructor(hub: Hub, id: number) {
    this.hub = hub;
    this.id = id;
  }

  /** For the Hub page in the window that was opened as the nth. */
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
    const list = args.map((arg) => JSON.stringify(arg) ?? 'undefined').join(', ');
    return this.hub.evaluate(this.id, `electronNative.wcvBrowser.${name}(${list})`);
  }

  acquire(tabKey: string, initialUrl?: string): Promise<WcvTabSnapshot> {
    return this.call('acquire', { tabKey, partition: 'persist:hub-browser-test', initialUrl });
  }

  /** Waits for an event and gives it, after all that came before. They are forgotten then. */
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
