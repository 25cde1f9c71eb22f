import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent } from 'electron';
import { type Caller, channelRules } from '../bridge/channels.ts';

/** The page that sent a message, and its frame. That is null once the frame has navigated. */
export type SenderEvent = Pick<IpcMainInvokeEvent, 'sender' | 'senderFrame'>;

/**
 * Handles the messages of a channel. For an `invoke`, the returned value is the reply, and an error rejects the page's
 * promise. For a synchronous message, the handler sets `event.returnValue`.
 */
export type Handler = (event: IpcMainEvent, ...args: unknown[]) => unknown;
export type Handlers = Readonly<Record<string, Handler>>;

/** Throws if the sender may not use the channel. */
export type Guard = (channel: string, event: SenderEvent) => void;
/** The guard for each kind of caller. Those that the registered channels name are required. */
type Guards = Partial<Record<Exclude<Caller, 'any'>, Guard>>;

type Registrar = Pick<IpcMain, 'handle' | 'removeHandler' | 'on' | 'removeAllListeners'>;

/**
 * Registers a handler for each channel, with the guard that `channelRules` asks for, and replaces earlier handlers. A
 * refused `invoke` rejects, a refused synchronous message returns null, and other refused messages are ignored.
 */
export function handleChannels(ipcMain: Registrar, handlers: Handlers, guards: Guards = {}): void {
  for (const [channel, handler] of Object.entries(handlers)) {
    const rule = channelRules.get(channel);
    if (!rule)
      throw new Error(`No page knows the channel ${channel}: channels.ts has no row for it`);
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
