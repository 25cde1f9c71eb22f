import type { IpcRenderer } from 'electron';

/** What a bridge script needs to reach the main process. */
export type PageMessages = Pick<IpcRenderer, 'invoke' | 'send' | 'on' | 'removeListener'>;

export type Callback = (...values: unknown[]) => void;
export type Api = Record<string, unknown>;

/** Calls the listener with the payload of each push; gives the function that ends it. */
export function subscribe(messages: PageMessages, channel: string, listener: Callback) {
  const onPush = (_event: unknown, ...payload: unknown[]) => listener(...payload);
  messages.on(channel, onPush);
  return () => {
    messages.removeListener(channel, onPush);
  };
}
