import type {
  Event,
  WebContentsDidStartNavigationEventParams,
  WebContentsWillFrameNavigateEventParams,
  WebContentsWillRedirectEventParams,
} from 'electron';
import type { GuestContext } from '../configuredGuests.ts';
import type { GuestPopups } from '../popups/guestPopups.ts';

/** Keeps a guest to the addresses that it may load, and follows what it loads. */
export class GuestNavigationChecks {
  constructor(_context: GuestContext, _popups: GuestPopups) {}

  onNavigationStart(_details: WebContentsDidStartNavigationEventParams): void {}
  onDocumentCommit(_url: string): void {}
  onLoadFailure(_errorCode: number, _isMainFrame: boolean): void {}
  onLoadingStopped(): void {}
  onNavigationRequest(_event: Event<WebContentsWillFrameNavigateEventParams>): void {}
  onRedirectRequest(_event: Event<WebContentsWillRedirectEventParams>): void {}

  /** Origin of the first load of a guest that came from nowhere, until it shows a document. */
  get initialUncommittedOrigin(): string | undefined {
    return undefined;
  }

  /** The agent's download folder as it was when the current load began. Looking leaves it there. */
  takeInFlightArmedDir(_options?: { peek: boolean }): string | undefined {
    return undefined;
  }
}
