import type { Session, WebContents } from 'electron';
import { HEADLESS } from '../../util/runMode.ts';
import { interruptionLimitPerPage } from '../../windows/interruptions.ts';
import type { DeviceChoice } from '../channels/records.ts';
import { type GuestHostContext, GuestHosts } from '../guestHosts.ts';
import { isUserInControl } from '../userInControl.ts';
import {
  type DeviceChooserItem,
  type DeviceKind,
  describeDevice,
  ownerOfFrame,
} from './deviceLists.ts';
import { DeviceRequest } from './deviceRequest.ts';

/** How long a Hub page has to claim a chooser: to say that it shows it. Afterwards a message box asks. */
const CLAIM_TIMEOUT_MS = 500;
/** How long a Hub page may leave a chooser unanswered. */
const CHOOSER_SAFETY_TIMEOUT_MS = 5 * 60_000;

/**
 * Lets the user choose the HID, USB or serial device that a guest's page asks for. Each page has one request at
 * most.
 */
export class DeviceChooserController {
  readonly #timeouts: { claimTimeoutMs: number; safetyTimeoutMs: number };
  readonly #configured = new WeakSet<Session>();
  /** Hub pages that can show choosers. */
  readonly #hosts = new GuestHosts((page, isStillThere) => this.#dropHost(page, isStillThere));
  /** Limits the choosers of each page: after a single click it may ask for devices many times. */
  readonly #mayAsk = interruptionLimitPerPage();
  readonly #requests = new Map<number, DeviceRequest>();
  #lastRequest = 0;

  constructor({
    claimTimeoutMs = CLAIM_TIMEOUT_MS,
    safetyTimeoutMs = CHOOSER_SAFETY_TIMEOUT_MS,
  } = {}) {
    this.#timeouts = { claimTimeoutMs, safetyTimeoutMs };
  }

  setHostResolver(resolve: (guestId: number) => GuestHostContext | null): void {
    this.#hosts.resolve = resolve;
  }

  /** Answers the session's requests for devices, so that Electron never chooses one by itself. */
  configureSession(session: Session): void {
    if (this.#configured.has(session)) return;
    this.#configured.add(session);
    session.on('select-hid-device', (event, { deviceList, frame }, answer) => {
      event.preventDefault();
      const devices = deviceList.map(describeDevice);
      this.#choose('hid', ownerOfFrame(frame), frame?.origin, devices, answer);
    });
    session.on('select-usb-device', (event, { deviceList, frame }, answer) => {
      event.preventDefault();
      const devices = deviceList.map(describeDevice);
      this.#choose('usb', ownerOfFrame(frame), frame?.origin, devices, answer);
    });
    session.on('select-serial-port', (event, ports, owner, answer) => {
      event.preventDefault();
      const page = owner?.isDestroyed() ? undefined : owner;
      const devices = ports.map(describeDevice);
      this.#choose('serial', page, page?.mainFrame?.origin, devices, (id = '') => answer(id));
    });
  }

  setHostSubscribed(page: WebContents, subscribed: boolean): void {
    this.#hosts.setSubscribed(page, subscribed);
  }

  /** Takes a Hub page's answer to a chooser that it shows. */
  respond(page: WebContents, requestId: string, choice: DeviceChoice): boolean {
    const request = this.#shownBy(page).find((shown) => shown.requestId === requestId);
    return request?.respond(choice) ?? false;
  }

  cancelForGuest(guestId: number): void {
    this.#requests.get(guestId)?.settle();
  }

  #choose(
    kind: DeviceKind,
    owner: WebContents | undefined,
    origin: string | undefined,
    devices: DeviceChooserItem[],
    answer: (deviceId?: string) => void,
  ): void {
    if (!owner || origin === undefined || HEADLESS) return answer();
    const { id } = owner;
    if (!isUserInControl(owner)) {
      this.cancelForGuest(id);
      return answer();
    }
    // The page's last chooser stays open, so that its user can answer it.
    if (!this.#mayAsk(owner)) return answer();
    this.cancelForGuest(id);
    const host = this.#hosts.of(owner);

    const request = new DeviceRequest({
      requestId: `device-chooser-${++this.#lastRequest}`,
      kind,
      owner,
      origin,
      devices,
      ...this.#timeouts,
      pane: host && this.#hosts.canAsk(host) ? host : undefined,
      onSettled: (deviceId) => {
        this.#requests.delete(id);
        answer(deviceId);
      },
    });
    this.#requests.set(id, request);
    request.open();
  }

  #shownBy(page: WebContents): DeviceRequest[] {
    return [...this.#requests.values()].filter((request) => request.isShownBy(page));
  }

  #dropHost(page: WebContents, isStillThere: boolean): void {
    for (const request of this.#shownBy(page)) request.settle(undefined, isStillThere);
  }
}

export const deviceChooserController = new DeviceChooserController();
