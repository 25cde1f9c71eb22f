import type { EventEmitter } from 'node:events';
import { preventable } from '../electronObject.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';

interface Known {
  hid: Electron.HIDDevice;
  usb: Electron.USBDevice;
  serial: Electron.SerialPort;
  bluetooth: Electron.BluetoothDevice;
}
export type DeviceKind = keyof Known;
type Device = Known[DeviceKind];

/** A page whose user is choosing a device. */
interface Choice {
  session: EventEmitter;
  page: Page;
  frame: WebFrameMain;
  kind: DeviceKind;
}

const idOf = (device: Device) => ('portId' in device ? device.portId : device.deviceId);

/** Simulated devices. Tests plug them in, and pages never see the real ones of this computer. */
class Devices {
  #plugged = new Map<DeviceKind, Device[]>();
  #choices = new Set<Choice>();

  plugIn<K extends DeviceKind>(kind: K, device: Known[K]): void {
    this.#plugged.set(kind, [...this.#of(kind), device]);
    this.#tell(kind, device, 'added');
  }

  unplug(kind: DeviceKind, id: string): void {
    const device = this.#of(kind).find((one) => idOf(one) === id);
    if (!device) throw new Error(`No ${kind} device ${id} is plugged in`);
    this.#plugged.set(
      kind,
      this.#of(kind).filter((one) => one !== device),
    );
    this.#tell(kind, device, 'removed');
  }

  /**
   * Lets the application choose a device for a page. If it leaves the choice to Electron, the page gets the first
   * Bluetooth device, and none of the other kinds.
   */
  choose(choice: Choice, answer: (device: Device | null) => void): void {
    const { session, page, frame, kind } = choice;
    const event = preventable();
    const finish = (id = '') => {
      this.#choices.delete(choice);
      answer(this.#of(kind).find((device) => idOf(device) === id) ?? null);
    };
    this.#choices.add(choice);
    const list = [...this.#of(kind)];
    if (kind === 'bluetooth') page.contents.emit('select-bluetooth-device', event, list, finish);
    else if (kind === 'serial') {
      session.emit('select-serial-port', event, list, page.contents, finish);
    } else session.emit(`select-${kind}-device`, event, { deviceList: list, frame }, finish);
    if (event.defaultPrevented) return;
    const [first] = kind === 'bluetooth' ? list : [];
    finish(first && idOf(first));
  }

  #of(kind: DeviceKind): Device[] {
    return this.#plugged.get(kind) ?? [];
  }

  /** Emits the event of a new or removed device, as Electron does only while a page's user is choosing. */
  #tell(kind: DeviceKind, device: Device, change: 'added' | 'removed'): void {
    for (const { session, page, frame, kind: wanted } of this.#choices) {
      if (wanted !== kind || kind === 'bluetooth') continue;
      if (kind === 'hid') session.emit(`hid-device-${change}`, {}, { device, frame });
      else
        session.emit(
          `${kind}-${kind === 'usb' ? 'device' : 'port'}-${change}`,
          {},
          device,
          page.contents,
        );
    }
  }
}

export const devices = new Devices();
