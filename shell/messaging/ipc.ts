import { ElectronObject } from '../electronObject.ts';

type Handler = (event: object, ...args: unknown[]) => unknown;

/** Receives messages of pages: as `ipcMain` those of all pages, as `webContents.ipc` those of one. */
export class IpcReceiver extends ElectronObject {
  #handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  handlerOf(channel: string): Handler | undefined {
    return this.#handlers.get(channel);
  }
}

export const ipcMain = new IpcReceiver();
