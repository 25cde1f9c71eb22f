/*
 * Joins the handlers for tabs, stacks and catchers into one table and puts it on `ipcMain`, with a
 * sender check for each kind of caller. It also tells the controller when a guest's prompt opens
 * or closes.
 */
import { ipcMain } from 'electron';
import { guestPromptController } from '../../guest/prompts/guestPromptController.ts';
import { handleChannels } from '../../windows/ipc/channelHandlers.ts';
import { hubPageOnly } from '../../windows/ipc/senders.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { catcherHandlers, catcherPageOnly } from './catcherHandlers.ts';
import { stackHandlers } from './stackHandlers.ts';
import { tabHandlers } from './tabHandlers.ts';

/** Registers the IPC handlers by which Hub pages and catchers reach the built-in browser. */
export function registerWcvIpcHandlers(
  registry: WcvBrowserRegistry,
  controller: WcvZOrderController,
): void {
  // Channel names must differ between the three tables, since a later spread silently replaces an
  // equal name.
  const handlers = {
    ...tabHandlers(registry, controller),
    ...stackHandlers(registry, controller),
    ...catcherHandlers(controller),
  };
  handleChannels(ipcMain, handlers, { hub: hubPageOnly, catcher: catcherPageOnly });
  guestPromptController.setPromptVisibilityListener((tabKey, open) => {
    controller.setHumanPromptOpen(tabKey, open);
  });
}
