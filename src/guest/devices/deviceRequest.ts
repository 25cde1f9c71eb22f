import { type BaseWindow, dialog, type WebContents } from 'electron';
import {
  getFocusedHubWindow,
  getHubWindows,
  resolveHubWindowFromWebContents,
} from '../../windows/registry.ts';
import type { DeviceChoice } from '../channels/records.ts';
import { onDocumentGone } from '../documentEnd.ts';
import type { GuestHost } from '../guestHosts.ts';
import {
  DEVICE_KINDS,
  type DeviceChooserItem,
  type DeviceKind,
  watchDevices,
} from './deviceLists.ts';

export const WEBVIEW_DEVICE_CHOOSER_EVENT_CHANNEL = 'webview:device-chooser-event';

/** The message by which a Hub page opens, updates or closes a device chooser. */
export type DeviceChooserEvent =
  | {
      type: 'open';
      requestId: string;
      webContentsId: number;
      tabKey?: string;
      kind: DeviceKind;
      origin: string;
      devices: DeviceChooserItem[];
    }
  | { type: 'update'; requestId: string; devices: DeviceChooserItem[] }
  | { type: 'close'; requestId: string };

interface DeviceRequestOptions {
  requestId: string;
  kind: DeviceKind;
  /** The page that asks. */
  owner: WebContents;
  origin: string;
  devices: DeviceChooserItem[];
  /** The Hub page that may show the chooser in its browser pane. Without one a message box asks. */
  pane: GuestHost | undefined;
  claimTimeoutMs: number;
  safetyTimeoutMs: number;
  /** Called once, with undefined if the page gets no device. */
  onSettled(deviceId: string | undefined): void;
}

/** One request of a page for a device. A Hub page shows its chooser if it can, else a message box does. */
export class DeviceRequest {
  readonly #options: DeviceRequestOptions;
  #devices: DeviceChooserItem[];
  #pane: GuestHost | undefined;
  #isClaimed = false;
  #isSettled = false;
  #claimTimer: NodeJS.Timeout | undefined;
  #safetyTimer: NodeJS.Timeout | undefined;
  /** Closes the open message box, to show it with a new list of devices or for good. */
  #box: AbortController | undefined;
  readonly #stopWatching: (() => void)[] = [];

  constructor(options: DeviceRequestOptions) {
    this.#options = options;
    this.#devices = [...options.devices];
    this.#pane = options.pane;
  }

  get requestId(): string {
    return this.#options.requestId;
  }

  isShownBy(host: WebContents): boolean {
    return this.#pane?.hostSender === host;
  }

  open(): void {
    const { requestId, kind, owner, origin, claimTimeoutMs, safetyTimeoutMs } = this.#options;
    this.#watch();
    if (!this.#pane) {
      void this.#askInBox();
      return;
    }
    const { tabKey } = this.#pane;
    this.#tell({
      type: 'open',
      requestId,
      webContentsId: owner.id,
      ...(tabKey && { tabKey }),
      kind,
      origin,
      devices: this.#devices,
    });
    this.#claimTimer = setTimeout(() => this.#moveToBox(), claimTimeoutMs).unref();
    this.#safetyTimer = setTimeout(() => this.settle(), safetyTimeoutMs).unref();
  }

  /**
   * Takes the answer of the Hub page that shows the chooser. False if it comes too late, as for a device that
   * is gone.
   */
  respond(choice: DeviceChoice): boolean {
    switch (choice.action) {
      case 'claim':
        clearTimeout(this.#claimTimer);
        this.#isClaimed = true;
        return true;
      case 'unclaimed':
        if (this.#isClaimed) return false;
        this.#moveToBox();
        return true;
      case 'cancel':
        this.settle(undefined, false);
        return true;
      case 'select': {
        const isThere = this.#devices.some(({ id }) => id === choice.deviceId);
        this.settle(isThere ? choice.deviceId : undefined, false);
        return isThere;
      }
    }
  }

  /**
   * Ends the request with a device or without, and closes the Hub page's chooser unless the Hub page did so
   * itself.
   */
  settle(deviceId?: string, tellPane = true): void {
    if (this.#isSettled) return;
    this.#isSettled = true;
    for (const stop of this.#stopWatching) stop();
    this.#leavePane(tellPane);
    this.#box?.abort();
    this.#options.onSettled(deviceId);
  }

  #watch(): void {
    const { owner, kind } = this.#options;
    this.#stopWatching.push(
      onDocumentGone(owner, () => this.settle()),
      watchDevices(owner.session, kind, owner, (device, isThere) => this.#changed(device, isThere)),
    );
  }

  #changed(device: DeviceChooserItem, isThere: boolean): void {
    const index = this.#devices.findIndex(({ id }) => id === device.id);
    if (index < 0 && !isThere) return;
    this.#devices = isThere
      ? this.#devices.toSpliced(index < 0 ? this.#devices.length : index, 1, device)
      : this.#devices.toSpliced(index, 1);
    const { requestId } = this;
    if (this.#pane) this.#tell({ type: 'update', requestId, devices: this.#devices });
    else this.#box?.abort();
  }

  #moveToBox(): void {
    this.#leavePane(true);
    void this.#askInBox();
  }

  #leavePane(tellPane: boolean): void {
    clearTimeout(this.#claimTimer);
    clearTimeout(this.#safetyTimer);
    if (tellPane) this.#tell({ type: 'close', requestId: this.requestId });
    this.#pane = undefined;
  }

  #tell(event: DeviceChooserEvent): void {
    const host = this.#pane?.hostSender;
    if (host && !host.isDestroyed()) host.send(WEBVIEW_DEVICE_CHOOSER_EVENT_CHANNEL, event);
  }

  async #askInBox(): Promise<void> {
    const { owner } = this.#options;
    const [firstWindow] = getHubWindows();
    const window = resolveHubWindowFromWebContents(owner) ?? getFocusedHubWindow() ?? firstWindow;
    try {
      while (!this.#isSettled && window && !window.isDestroyed()) {
        const box = new AbortController();
        this.#box = box;
        const device = await this.#showBox(window, this.#devices, box.signal);
        // A button that was pressed just as the list changed counts.
        if (device || !box.signal.aborted) return this.settle(device?.id);
      }
    } catch (error) {
      console.warn('[DeviceChooser] Failed to choose a device:', error);
    }
    this.settle();
  }

  async #showBox(
    window: BaseWindow,
    devices: readonly DeviceChooserItem[],
    signal: AbortSignal,
  ): Promise<DeviceChooserItem | undefined> {
    const { kind, origin } = this.#options;
    const { response } = await dialog.showMessageBox(window, {
      type: 'question',
      title: 'Connect a device',
      message: `${origin} wants to connect to a ${DEVICE_KINDS[kind].noun}`,
      detail: devices.length > 0 ? 'Select a device:' : 'No compatible devices found.',
      buttons: [...devices.map(({ label }) => label), 'Cancel'],
      cancelId: devices.length,
      defaultId: devices.length,
      signal,
    });
    return devices[response];
  }
}
