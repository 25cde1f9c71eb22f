import { isOAuthSuccessLink } from '../util/deepLinkScheme.ts';
import { lifecycle } from '../util/lifecycle.ts';
import { activateApplication, bringToFront } from '../windows/bringToFront.ts';
import {
  getHubWebContents,
  getLocalHubPageWindows,
  type HubWindow,
  isHubWindowBootstrapping,
} from '../windows/registry.ts';

interface DeepLinksOptions {
  scheme: string;
  headless: boolean;
  /** Opens a local Hub window, if there is an address to open. */
  openWindow(): void;
  /** Called when the user has signed in, since their account decides which features are on. */
  onSignedIn(): void;
  /** Ends an SSH window's sign-in if the link belongs to one, and returns whether it did. */
  takeSignInReturn(link: string): boolean;
}

/**
 * Hands deep links to a local Hub page: at once if the page listens already, else when it asks. Links can carry
 * authorisation codes, so pages of SSH hosts never get one.
 */
export class DeepLinks {
  readonly #options: DeepLinksOptions;
  /** The last link that no page has taken. */
  #pending: string | null = null;

  constructor(options: DeepLinksOptions) {
    this.#options = options;
  }

  get isPending(): boolean {
    return this.#pending !== null;
  }

  findIn(args: readonly string[]): string | undefined {
    return args.find((arg) => arg.startsWith(`${this.#options.scheme}://`));
  }

  /** Keeps the link for the first page that asks. */
  keep(link: string): void {
    this.#pending = link;
  }

  /** Gives the pending link to the page that asks, once. */
  take(): string | null {
    const link = this.#pending;
    this.#pending = null;
    return link;
  }

  handle(link: string): void {
    const { scheme, headless, openWindow, onSignedIn, takeSignInReturn } = this.#options;
    if (takeSignInReturn(link)) return this.#tellQuietly(link);
    if (isOAuthSuccessLink(link, scheme)) onSignedIn();
    const [window] = getLocalHubPageWindows();
    if (!window) {
      this.keep(link);
      if (headless || !lifecycle.hasStartedMainApplication) return;
      activateApplication();
      openWindow();
      return;
    }
    activateApplication();
    bringToFront(window);
    if (isReadyForPush(window)) getHubWebContents(window)?.send('deep-link', link);
    else this.keep(link);
  }

  /** Tells a local page of a sign-in in an SSH window too, but leaves its window where it is. */
  #tellQuietly(link: string): void {
    const [window] = getLocalHubPageWindows();
    if (!window) return;
    if (isReadyForPush(window)) getHubWebContents(window)?.send('deep-link', link);
    else this.#pending ??= link;
  }
}

/** Whether the Hub page has subscribed to links. One that still loads would lose a pushed link. */
function isReadyForPush(window: HubWindow): boolean {
  const page = getHubWebContents(window);
  if (!page || page.isDestroyed() || isHubWindowBootstrapping(window)) return false;
  return page.getURL() !== '' && !page.isLoadingMainFrame();
}
