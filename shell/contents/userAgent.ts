/*
 * Keeps one user agent string and sends it to a page's sessions: to each as it is prepared, and to
 * all again when the string changes or the overrides are lost.
 */
import type { Page } from '../page/page.ts';
import { userAgentOverride } from '../session/userAgent.ts';

/** A page's user agent, for servers and scripts. */
export class PageUserAgent {
  #page: Page;
  #value: string;

  constructor(page: Page, value: string) {
    this.#page = page;
    this.#value = value;
    // Reads the field at call time, so later sessions get the current value.
    page.sessions.prepare((session) => {
      session.post('Emulation.setUserAgentOverride', userAgentOverride(this.#value));
    });
    page.on('overrides-lost', () => this.#tell());
  }

  get value(): string {
    return this.#value;
  }
  set value(value: string) {
    this.#value = value;
    this.#tell();
  }

  #tell(): void {
    const override = userAgentOverride(this.#value);
    for (const session of this.#page.sessions.all) {
      session.post('Emulation.setUserAgentOverride', override);
    }
  }
}
