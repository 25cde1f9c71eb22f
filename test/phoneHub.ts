import {
  chmodSync,
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { readQrCode } from '../standins/phone/camera.ts';
import { Phone, type PhoneBehaviour } from '../standins/phone/phone.ts';
import { TunnelServer } from '../standins/phone/tunnelServer.ts';
import { Hub } from './hub.ts';

const SCANNER = join(import.meta.dirname, '../standins/phone/cable_ble_scanner');

/** A running application that takes its platform for macOS, and its user's phone. */
export class PhoneHub {
  readonly hub: Hub;
  readonly phone: Phone;
  readonly #dir: string;
  readonly #tunnel: TunnelServer;

  static async start(rpId: string): Promise<PhoneHub> {
    const phoneHub = new PhoneHub(rpId, await TunnelServer.start());
    await phoneHub.hub.page();
    return phoneHub;
  }

  private constructor(rpId: string, tunnel: TunnelServer) {
    this.#tunnel = tunnel;
    this.#dir = mkdtempSync(join(tmpdir(), 'phone-hub-'));
    writeFileSync(this.#radio, '');
    this.phone = new Phone({ rpId, tunnel, radio: this.#radio });
    mkdirSync(join(this.#dir, 'bin'));
    copyFileSync(SCANNER, this.#scanner);
    this.hub = new Hub({
      settings: { platform: 'darwin', packaged: true, resourcesPath: this.#dir },
      // `VMR_DEV_HOST` lets a packaged Hub find the stand-in language server.
      env: { VMR_DEV_HOST: '1', PHONE_RADIO: this.#radio, ...tunnel.environment },
    });
  }

  get #radio(): string {
    return join(this.#dir, 'radio');
  }
  get #scanner(): string {
    return join(this.#dir, 'bin/cable_ble_scanner');
  }

  /** Whether the Bluetooth scanner can be used. Applies to documents that load afterwards. */
  set hasScanner(has: boolean) {
    chmodSync(this.#scanner, has ? 0o755 : 0o644);
  }

  /** Waits until the sheet with the QR code is visible, and gives its page. */
  async sheet(): Promise<number> {
    return this.hub.until('the sheet', async () => {
      const shown = (await this.hub.ask('windows')).some(
        ({ title, visible }) => title === 'Passkeys' && visible,
      );
      const pages = await this.hub.ask('pages');
      return shown ? pages.findLast(({ title }) => title === 'Passkeys')?.id : undefined;
    });
  }

  /** Whether a scanner process is running. */
  isScanning(): boolean {
    return readdirSync('/proc').some((pid) => {
      try {
        return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(this.#radio);
      } catch {
        return false;
      }
    });
  }

  async isSheetOpen(): Promise<boolean> {
    return (await this.hub.ask('windows')).some(({ title }) => title === 'Passkeys');
  }

  /** The sheet's window closes a moment after the page has got its answer. */
  async sheetCloses(): Promise<void> {
    await this.hub.until('the end of the sheet', async () => !(await this.isSheetOpen()));
  }

  /** Scans the QR code on the sheet with the phone. */
  async scan(behaviour?: PhoneBehaviour): ReturnType<Phone['scan']> {
    const sheet = await this.sheet();
    const code = "document.querySelector('#code svg').outerHTML";
    const svg = await this.hub.evaluate<string>(sheet, code);
    return this.phone.scan((await readQrCode(Buffer.from(svg))) ?? '', behaviour);
  }

  async dispose(): Promise<void> {
    await this.hub.quit();
    await this.#tunnel[Symbol.asyncDispose]();
    rmSync(this.#dir, { recursive: true });
  }
}
