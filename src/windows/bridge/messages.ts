import type { IpcRenderer } from 'electron';

/** What a bridge script needs to reach the main process. */
export type PageMessages = Pick<IpcRenderer, 'invoke' | 'send' | 'on' | 'removeListener'>;

export type Callback = (...values: unknown[]) => void;
export type Api = Record<string, unknown>;

declare function reportError(error: unknown): void;

/**
 * Calls the listener with the payload of each push; gives the function that ends it. Whatever one
 * listener throws is the page's own affair, and keeps nothing from the others.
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
