import type { IpcRenderer } from 'electron';

/** The members of `ipcRenderer` with which the page's bridge reaches the main process. */
export type PageMessages = Pick<IpcRenderer, 'invoke' | 'send' | 'on' | 'removeListener'>;

export type Callback = (...values: unknown[]) => void;
export type Api = Record<string, unknown>;

declare function reportError(error: unknown): void;

/**
 * Calls the listener with the arguments of each message on the channel. Returns a function that ends that. An error of
 * one listener is reported in the page, and the others are still called.
 */
export function subscribe(messages: PageMessages, channel: string, listener: Callback) {
  const onPush = (_event: unknown, ...payload: unknown[]) => {
    try {
      listener(...payload);
    } catch (error) {
      reportError(error);
    }
  };
  messages.on(channel, onPush);
  return () => {
    messages.removeListener(channel, onPush);
  };
}
