import { setTimeout } from 'node:timers/promises';
import type { Address } from '../engine/forwarder.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';

const PORTS: Record<string, number> = { 'ws:': 80, 'wss:': 443 };
const MAX_ANNOUNCED = 100;
/** Time that the event of a page's WebSocket may take to arrive after the connection itself. */
const ANNOUNCEMENT_MS = 250;

/** The page and frame that open a WebSocket. Unknown for workers. */
export interface Asker {
  page: Page;
  frame: WebFrameMain;
}

interface Announced {
  url: URL;
  asker: Asker;
  /** Missing until the application has been asked. */
  verdict?: Promise<boolean>;
}

/** Asks the application whether a WebSocket may connect. */
type Ask = (url: string, asker?: Asker) => Promise<boolean>;

/**
 * Decides about the WebSockets of a session, when they connect to the session's SOCKS server. Chromium can't pause
 * them, and an encrypted connection shows only its host. The address and the page come from protocol events.
 */
export class WebSockets {
  #ask: Ask;
  #known: Announced[] = [];

  constructor(ask: Ask) {
    this.#ask = ask;
  }

  announce(url: string, asker: Asker): void {
    this.#known.push({ url: new URL(url), asker });
    if (this.#known.length > MAX_ANNOUNCED) this.#known.shift();
  }

  async judge({ host: bare, port }: Address, handshake = ''): Promise<boolean> {
    const host = bare.includes(':') ? `[${bare}]` : bare;
    const isIt = ({ url }: Announced) =>
      url.hostname === host && (Number(url.port) || PORTS[url.protocol]) === port;
    for (const end = Date.now() + ANNOUNCEMENT_MS; Date.now() < end && !this.#known.some(isIt); ) {
      await setTimeout(1);
    }
    const known = this.#known.filter(isIt);
    const unjudged = known.find(({ verdict }) => !verdict);
    if (unjudged) {
      unjudged.verdict = this.#ask(unjudged.url.href, unjudged.asker);
      return unjudged.verdict;
    }
    // Chromium tries a refused connection again.
    const verdicts = await Promise.all(known.map(({ verdict }) => verdict));
    if (verdicts.length > 0) return !verdicts.includes(false);
    const [, path = '/'] = /^GET (\S+)/.exec(handshake) ?? [];
    return this.#ask(new URL(path, `${handshake ? 'ws' : 'wss'}://${host}:${port}`).href);
  }
}
