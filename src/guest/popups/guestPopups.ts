import type {
  BrowserWindow,
  DidCreateWindowDetails,
  HandlerDetails,
  WindowOpenHandlerResponse,
} from 'electron';
import type { GuestContext } from '../configuredGuests.ts';

/**
 * Decides what becomes of a guest's wish for a new window, and closes its popups when they no longer
 * belong to what it shows. The host can change: follow its navigations only while popups are open,
 * with `subscribeHostNavigation` of the host at that time.
 */
export class GuestPopups {
  constructor(_context: GuestContext) {}

  onWindowOpen(_request: HandlerDetails): WindowOpenHandlerResponse {
    return { action: 'deny' };
  }
  onWindowCreated(_window: BrowserWindow, _details: DidCreateWindowDetails): void {}

  closeActivePopups(): void {}
  /** The guest leads to this address now. */
  closeActivePopupsIfCrossOrigin(_url: string): void {}
}
