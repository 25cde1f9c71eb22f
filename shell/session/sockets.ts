import { setTimeout } from 'node:timers/promises';
import type { Address } from '../engine/forwarder.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';

const PORTS: Record<string, number> = { 'ws:': 80, 'wss:': 443 };
const MAX_KNOWN = 100;
/** A page's own news travel another way than its connections, and may take so long. */
const NEWS_MS = 250;

/** Who wants a WebSocket. Of a worker's, nobody is known. */
export interface Asker {
  page: Page;
  frame: WebFrameMain;
}

interface Announced {
  url: URL;
  asker: Asker;
  /** None before it was judged. */
  verdict?: Promise<boolean>;
}

/** Says whether a WebSocket may go on. */
type Ask = (url: string, asker?: Asker) => Promise<boolean>;

/**
 * Judges the WebSockets of a session. The engine holds none of them back, and on the wire a secure one
 * shows only where it leads: the rest is what its page has announced.
 */
export class Sockets {
  #ask: Ask;
  #known: Announced[] = [];

  constructor(ask: Ask) {
    this.#ask = ask;
  }

  announce(url: string, asker: Asker): void {
    this.#known.push({ url: new URL(url), asker });
    if (this.#known.length > MAX_KNOWN) this.#known.shift();
  }

  async judge({ host: bare, port }: Address, handshake = ''): Promise<boolean> {
    const host = bare.includes(':') ? `[${bare}]` : bare;
    const isIt = ({ url }: Announced) =>
      url.hostname === host && (Number(url.port) || PORTS[url.protocol]) === port;
    for (const end = Date.now() + NEWS_MS; Date.now() < end && !this.#known.some(isIt); ) {
      await setTimeout(1);
    }
    const known = this.#known.filter(isIt);
    const unjudged = known.find(({ verdict }) => !verdict);
    if (unjudged) {
      unjudged.verdict = this.#ask(unjudged.url.href, unjudged.asker);
      return unjudged.verdict;
    }
    // Chromium tries a refused one again.
    const verdicts = await Promise.all(known.map(({ verdict }) => verdict));
    if (verdicts.length > 0) return !verdicts.includes(false);
    const [, path = '/'] = /^GET (\S+)/.exec(handshake) ?? [];
    return this.#ask(new URL(path, `${handshake ? 'ws' : 'wss'}://${host}:${port}`).href);
  }
}
