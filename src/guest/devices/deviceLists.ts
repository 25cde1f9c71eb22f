/** Devices as the user chooses among them, and the session's events about them. */
import {
  type HIDDevice,
  type SerialPort,
  type Session,
  type USBDevice,
  type WebContents,
  type WebFrameMain,
  webContents,
} from 'electron';

export type DeviceKind = 'hid' | 'usb' | 'serial';

/** The noun that message boxes use for each kind of device, and its name in the session's events. */
export const DEVICE_KINDS: Readonly<Record<DeviceKind, { noun: string; eventName: string }>> = {
  hid: { noun: 'HID device', eventName: 'hid-device' },
  usb: { noun: 'USB device', eventName: 'usb-device' },
  serial: { noun: 'serial port', eventName: 'serial-port' },
};

export interface DeviceChooserItem {
  id: string;
  label: string;
}

type Device = HIDDevice | USBDevice | SerialPort;
const UNKNOWN_DEVICE = 'Unknown device';

export function describeDevice(device: Device): DeviceChooserItem {
  if ('portId' in device) {
    return { id: device.portId, label: device.displayName ?? device.portName };
  }
  const name =
    'name' in device
      ? device.name.trim() || UNKNOWN_DEVICE
      : (device.productName ?? UNKNOWN_DEVICE);
  const ids = [device.vendorId, device.productId].map((id) => id.toString(16).padStart(4, '0'));
  return { id: device.deviceId, label: `${name} (${ids.join(':')})` };
}

export const ownerOfFrame = (frame: WebFrameMain | null): WebContents | undefined =>
  (frame && !frame.isDestroyed() && webContents.fromFrame(frame)) || undefined;

/**
 * Calls back when a device is plugged in or out while the owner's page chooses one. Returns the unsubscribe
 * function.
 */
export function watchDevices(
  session: Session,
  kind: DeviceKind,
  owner: WebContents,
  onChange: (device: DeviceChooserItem, isThere: boolean) => void,
): () => void {
  const events: NodeJS.EventEmitter = session;
  const stops = ['added', 'removed'].map((change) => {
    const name = `${DEVICE_KINDS[kind].eventName}-${change}`;
    const listener = (_event: unknown, ...details: unknown[]) => {
      const { device, asker } = readDeviceEvent(details);
      if (asker === owner) onChange(describeDevice(device), change === 'added');
    };
    events.on(name, listener);
    return () => events.off(name, listener);
  });
  return () => {
    for (const stop of stops) stop();
  };
}

/** The events about HID devices name the frame that asks, the others its page. */
function readDeviceEvent([first, second]: unknown[]): {
  device: Device;
  asker: WebContents | undefined;
} {
  if (second) return { device: first as Device, asker: second as WebContents };
  const { device, frame } = first as { device: HIDDevice; frame: WebFrameMain };
  return { device, asker: ownerOfFrame(frame) };
}
