import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent } from 'electron';
import { type Caller, channelRules } from '../bridge/channels.ts';

/** Who speaks: the page, and its frame while that still shows the document that spoke. */
export type SenderEvent = Pick<IpcMainInvokeEvent, 'sender' | 'senderFrame'>;

/**
 * Answers a channel. What it returns is an invoke's reply, what it throws rejects the page's promise;
 * a synchronous request waits until the handler sets `returnValue`.
 */
export type Handler = (event: IpcMainEvent, ...args: unknown[]) => unknown;
export type Handlers = Readonly<Record<string, Handler>>;

/** Throws what a sender gets to hear that may not use the channel. */
export type Guard = (channel: string, event: SenderEvent) => void;
/** A guard for each kind of caller that the registered channels name; `any` needs none. */
export type Guards = Partial<Record<Exclude<Caller, 'any'>, Guard>>;

type Registrar = Pick<IpcMain, 'handle' | 'removeHandler' | 'on' | 'removeAllListeners'>;

/**
 * Registers handlers by the table of channels, in place of earlier ones. A refused message without a
 * promise is dropped, a refused synchronous request gets null.
 */
export function registerHandlers(
  ipcMain: Registrar,
  handlers: Handlers,
  guards: Guards = {},
): void {
  for (const [channel, handler] of Object.entries(handlers)) {
    const rule = channelRules.get(channel);
    if (!rule) throw new Error(`No page knows the channel ${channel}`);
    const guard = rule.from === 'any' ? () => {} : guards[rule.from];
    if (!guard) throw new Error(`${channel} needs a guard for "${rule.from}" callers`);

    if (rule.kind === 'invoke') {
      ipcMain.removeHandler(channel);
      ipcMain.handle(channel, async (event, ...args: unknown[]) => {
        guard(channel, event);
        return handler(event as unknown as IpcMainEvent, ...args);
      });
      continue;
    }

    ipcMain.removeAllListeners(channel);
    ipcMain.on(channel, (event: IpcMainEvent, ...args: unknown[]) => {
      try {
        guard(channel, event);
      } catch {
        if (rule.kind === 'sync') event.returnValue = null;
        return;
      }
      handler(event, ...args);
    });
  }
}
