import type { Session, WebContents } from 'electron';
import type { DeviceChoice } from '../../windows/guestChannels/records.ts';
import type { GuestHostContext } from '../hostContext.ts';

/** Lets the user choose the device that a page asks for. */
export class DeviceChooserController {
  configureSession(_session: Session): void {}
  setHostResolver(_resolve: (guestId: number) => GuestHostContext | null): void {}
  cancelForGuest(_guestId: number): void {}

  setHostSubscribed(_page: WebContents, _subscribed: boolean): void {}
  respond(_page: WebContents, _requestId: string, _choice: DeviceChoice): boolean {
    return false;
  }
}

export const deviceChooserController = new DeviceChooserController();
