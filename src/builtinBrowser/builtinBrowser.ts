/*
 * Builds the objects behind the built-in browser and wires them together. The tab registry comes
 * before the z-order controller, the lookups and the IPC handlers, since all of them are given it
 * or call it. The ownership predicate and the two host resolvers are closures that ask the
 * registry at each call, so their answers follow its current state.
 */
import { registerGuestAgentOwnershipPredicate } from '../guest/agentControl.ts';
import { deviceChooserController } from '../guest/devices/deviceChooser.ts';
import { guestPromptController } from '../guest/prompts/guestPromptController.ts';
import { WcvBrowserRegistry, type WcvBrowserRegistryOptions } from './browserRegistry.ts';
import { registerWcvIpcHandlers } from './ipc/registerWcvIpcHandlers.ts';
import { createWebviewProxyConfigurator } from './proxy/sessionProxy.ts';
import { WcvZOrderController } from './zOrderController.ts';

/**
 * Derived from the return value, so a member added there appears here by itself.
 */
export type BuiltinBrowser = ReturnType<typeof startBuiltinBrowser>;

/** Starts the application's one built-in browser, and lets the rules for guests ask it about tabs. */
export function startBuiltinBrowser({ passkeys }: Pick<WcvBrowserRegistryOptions, 'passkeys'>) {
  const configureWebviewSessionProxy = createWebviewProxyConfigurator();
  const wcvBrowserRegistry = new WcvBrowserRegistry({
    configureProxy: configureWebviewSessionProxy,
    passkeys,
  });
  const wcvZOrderController = new WcvZOrderController(wcvBrowserRegistry);
  registerGuestAgentOwnershipPredicate((id) => wcvBrowserRegistry.isGuestAgentOwned(id));
  guestPromptController.setHostResolver((id) => wcvBrowserRegistry.resolvePromptHostContext(id));
  deviceChooserController.setHostResolver((id) => wcvBrowserRegistry.resolveDeviceChooserHost(id));
  // Comes last, so that the lookups above are in place before messages from pages can reach the
  // registry.
  registerWcvIpcHandlers(wcvBrowserRegistry, wcvZOrderController);
  return { wcvBrowserRegistry, wcvZOrderController, configureWebviewSessionProxy };
}
