/*
 * Pairs the windows that a page asks for with the windows that Chromium then opens. A script's
 * question is decided first, and its request waits under the session until `Page.windowOpen`
 * arrives there and queues it as allowed. Requests that come only as protocol events are queued as
 * not allowed. The queue is emptied oldest first.
 */
import type { Session } from '../engine/devtools.ts';
import { FrameTree, type WebFrameMain } from './frames.ts';
import type { Questions } from './questions.ts';
import type { PageSessions } from './sessions.ts';

export interface WindowRequest {
  url: string;
  frameName: string;
  features: string;
  disposition: 'foreground-tab' | 'background-tab' | 'new-window' | 'default';
  opener: WebFrameMain;
}

/** A requested window, and whether a script has been allowed to open it. */
interface Opening {
  request: WindowRequest;
  /**
   * If false, `mayOpen` hasn't been asked yet, and whoever takes the opening must ask it.
   */
  isAllowed: boolean;
}

/** Names of windows that exist already. */
const OWN_NAMES = ['_self', '_parent', '_top'];

/** The windows that a page has requested and that haven't opened yet. */
export class Openings {
  readonly #frames: FrameTree;
  #openings: Opening[] = [];
  /** Allowed requests of scripts, by renderer process. A script waits until its window has opened. */
  #allowed = new Map<Session, WindowRequest>();

  constructor(
    sessions: PageSessions,
    frames: FrameTree,
    questions: Questions,
    mayOpen: (request: WindowRequest) => boolean,
  ) {
    this.#frames = frames;
    questions.answer('open', (asked: Omit<WindowRequest, 'disposition' | 'opener'>, opener) => {
      const { frameName, features } = asked;
      if (OWN_NAMES.includes(frameName) || this.#shows(frameName)) return true;
      // These are the script's own features, without the `popup` that the page's guard adds: none
      // gives 'foreground-tab', `width=300` gives 'new-window'.
      const disposition = features ? 'new-window' : 'foreground-tab';
      const request: WindowRequest = { ...asked, disposition, opener };
      if (!mayOpen(request)) return false;
      this.#allowed.set(sessions.of(FrameTree.upFrom(opener)) as Session, request);
      return true;
    });
    sessions.prepare((session) => {
      session.on('Page.windowOpen', ({ url, windowName, windowFeatures }) => {
        const allowed = this.#allowed.get(session);
        // Removed at once, or a later window that no script asked about would count as allowed.
        this.#allowed.delete(session);
        if (allowed) this.#openings.push({ request: allowed, isAllowed: true });
        else this.#expect(url, 'foreground-tab', windowName, windowFeatures.join(','));
      });
      session.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
        if (disposition === 'newTab') this.#expect(url, 'background-tab');
        if (disposition === 'newWindow') this.#expect(url, 'new-window');
      });
    });
  }

  get isEmpty(): boolean {
    return this.#openings.length === 0;
  }

  take(): Opening | undefined {
    return this.#openings.shift();
  }

  #shows(name: string): boolean {
    // Without the check for '', a nameless `window.open` would match any nameless frame and skip
    // `mayOpen`.
    return this.#frames.main.framesInSubtree.some((frame) => name !== '' && frame.name === name);
  }

  #expect(
    url: string,
    disposition: WindowRequest['disposition'],
    frameName = '',
    features = '',
  ): void {
    // The main frame counts as opener, even if a child frame made the request.
    const request = { url, frameName, features, disposition, opener: this.#frames.main };
    this.#openings.push({ request, isAllowed: false });
  }
}
