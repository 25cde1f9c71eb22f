/** The Hub page's calls to open, show, place, control and search its tabs. */
import type { FindInPageOptions, Rectangle, WebContents } from 'electron';
import { isGuestAgentControlled } from '../../guest/agentControl.ts';
import { guestWebMcpController } from '../../guest/pageTools/guestWebMcpController.ts';
import { isRecord } from '../../util/isRecord.ts';
import { unexpected } from '../../util/unexpected.ts';
import type { Handlers } from '../../windows/ipc/channelHandlers.ts';
import { isLocalHubTopFrame } from '../../windows/ipc/senders.ts';
import { getHubCatcherView, getHubClipView, type HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvStopFindAction } from '../tabs/find.ts';
import type { WcvAcquireRequest, WcvBoundsOptions } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { hubCssBoundsOptionsToDip, hubCssToDip, hubZoomFactor } from './hubPixels.ts';
import { isTabKey, isTextUpTo, TabCalls, windowOf } from './tabCalls.ts';

const MAX_WCV_FIND_TEXT_LENGTH = 1000;

const WCV_STOP_FIND_ACTIONS: readonly WcvStopFindAction[] = [
  'clearSelection',
  'keepSelection',
  'activateSelection',
];

/**
 * Builds the table of channels. Calls that change which tabs are visible end with
 * `reconcileWindow`, so that the controller works from the registry's new state.
 */
export function tabHandlers(
  registry: WcvBrowserRegistry,
  controller: WcvZOrderController,
): Handlers {
  const calls = new TabCalls(registry);
  return {
    'wcv:acquire': async (event, request) => {
      // `webmcpEnabled` is split off because it isn't part of the request for the tab.
      const { webmcpEnabled, ...tab } = isRecord(request) ? request : {};
      calls.requireOwner(event, tab.tabKey);
      if (typeof webmcpEnabled === 'boolean') {
        // The switch isn't tied to the tab that is asked for, so owning the tab isn't enough and
        // the caller must be the page's top frame.
        if (!isLocalHubTopFrame(event)) {
          throw new Error('Unauthorized wcv:acquire webmcpEnabled sender');
        }
        // Only pages that are created later have the feature.
        guestWebMcpController.setEnabled(webmcpEnabled);
      }
      const window = windowOf(event);
      const wanted = tab as unknown as WcvAcquireRequest;
      const snapshot = await registry.acquire(window, event.sender, wanted);
      controller.reconcileWindow(window, 'tab-acquired');
      return snapshot;
    },

    'wcv:show': calls.forOwner(async ({ tabKey, page, window }, slot, slotOptions) => {
      // Throws on a slot that is no record, before anything is shown. The converted bounds serve
      // both the direct show and the one after a return.
      const [bounds, options] = placeInWindow(page, window, slot, slotOptions);
      const shown = registry.show(tabKey, bounds, window, options);
      controller.reconcileWindow(window, 'tab-shown');
      // `show` gives nothing for a tab that isn't live. It is brought back only if it was evicted
      // and belongs to this page; otherwise the empty result is the answer.
      if (shown || !registry.hasEvicted(tabKey, page.id)) return shown;
      try {
        // The `await` matters: without it, `finally` would run while the tab is still on its way.
        // If the return fails, the window is reconciled all the same and the caller gets the
        // error.
        return await registry.rehydrateEvictedAndShow(window, page, tabKey, bounds, options);
      } finally {
        controller.reconcileWindow(window, 'tab-shown');
      }
    }),

    // Sent without waiting for an answer, so an error could reach only the log.
    'wcv:set-bounds-sync': (event, tabKey, slot, slotOptions) => {
      // Returns where other handlers throw, since no caller waits for the error.
      if (!calls.mayName(event, tabKey) || !isRecord(slot)) return;
      try {
        const window = windowOf(event);
        const hasCatcher = getHubCatcherView(window) !== null;
        // With a catcher in the window, a slot with a missing or non-finite number is ignored as a
        // whole, and the earlier bounds stay.
        if (hasCatcher && !isFiniteRectangle(slot)) return;
        const key = tabKey as string;
        registry.setBounds(key, ...placeInWindow(event.sender, window, slot, slotOptions));
        // Comes after `setBounds`, so that the catcher is matched to the new bounds. A key without
        // a live entry needs no sync.
        if (hasCatcher && registry.getEntry(key)) controller.stackOf(window).syncCatcher();
      } catch (error) {
        unexpected(error);
      }
    },

    'wcv:hide': calls.forOwner(({ tabKey, window }) => {
      registry.hide(tabKey);
      controller.reconcileWindow(window, 'tab-hidden');
    }),

    'wcv:dispose': calls.forOwner(({ tabKey, window }) => {
      // The grant is revoked while the tab still has its entry.
      controller.revokeFocusGrant(tabKey);
      registry.dispose(tabKey);
      controller.reconcileWindow(window, 'disposed');
    }),

    'wcv:set-pinned': calls.forOwner(({ tabKey }, pinned) =>
      registry.setPinned(tabKey, Boolean(pinned)),
    ),

    'wcv:control': calls.forOwner(({ tabKey }, action) => {
      calls.takeFromRemoteViewer(tabKey);
      const guest = registry.getEntry(tabKey)?.guest;
      // An evicted tab has no live entry, so a control does nothing to it and doesn't bring it
      // back.
      if (!guest || guest.isDestroyed()) return;
      // Muting goes through the registry by the tab's key, while the other actions act on the
      // guest itself. An unknown action finds no entry and is ignored.
      if (action === 'mute' || action === 'unmute')
        registry.setUserMuted(tabKey, action === 'mute');
      else GUEST_CONTROLS.get(action)?.(guest);
    }),

    'wcv:find': (event, tabKey, text, options, token) => {
      // The owner is checked first, so a foreign page gets the same refusal whether or not its
      // search is valid. A malformed key skips this and fails below.
      if (isTabKey(tabKey)) calls.requireOwner(event, tabKey);
      const isSearch =
        isTextUpTo(text, MAX_WCV_FIND_TEXT_LENGTH) && isFindOptions(options) && isNumber(token);
      if (!isTabKey(tabKey) || !isSearch) throw new Error('Invalid WCV find request');
      registry.find(tabKey, text, options, token);
    },

    'wcv:stop-find': (event, tabKey, wanted) => {
      if (isTabKey(tabKey)) calls.requireOwner(event, tabKey);
      // Yields the known constant instead of the caller's value. Anything else, such as `clear`,
      // gives undefined and is refused.
      const action = WCV_STOP_FIND_ACTIONS.find((known) => known === wanted);
      if (!isTabKey(tabKey) || !action) throw new Error('Invalid WCV stop-find request');
      registry.stopFind(tabKey, action);
    },
  };
}

const back = ({ navigationHistory }: WebContents) => navigationHistory.goBack();
const forward = ({ navigationHistory }: WebContents) => navigationHistory.goForward();

/**
 * Back and forward go by two names each. A Map has no inherited keys, so an action such as
 * `constructor` finds nothing.
 */
const GUEST_CONTROLS: ReadonlyMap<string, (guest: WebContents) => void> = new Map([
  ['back', back],
  ['goBack', back],
  ['forward', forward],
  ['goForward', forward],
  ['reload', (guest) => guest.reload()],
  ['stop', (guest) => guest.stop()],
  ['cut', (guest) => guest.cut()],
  ['copy', (guest) => guest.copy()],
  ['paste', (guest) => guest.paste()],
  ['selectAll', (guest) => guest.selectAll()],
  [
    'openDevTools',
    (guest) => {
      // Does nothing while an agent controls the guest. `detach` opens the tools in a window of
      // their own, outside the tab's slot.
      if (!isGuestAgentControlled(guest.id)) guest.openDevTools({ mode: 'detach' });
    },
  ],
]);

/**
 * Converts a slot from the Hub page's pixels to DIP. Its further options are for three-layer windows only.
 */
function placeInWindow(
  page: WebContents,
  window: HubWindow,
  slot: unknown,
  options: unknown,
): [Rectangle, WcvBoundsOptions | undefined] {
  // The zoom is read anew for each slot, because the user can change it between two calls.
  const factor = hubZoomFactor(page);
  // Either view marks a three-layer window. With neither of them the options are dropped, even
  // valid ones.
  const hasThreeLayers = getHubClipView(window) ?? getHubCatcherView(window);
  return [
    hubCssToDip(slot, factor),
    hasThreeLayers ? hubCssBoundsOptionsToDip(options, factor) : undefined,
  ];
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);

/**
 * `Number.isFinite` doesn't convert, so a string such as `'5'` fails like NaN or a missing field.
 */
const isFiniteRectangle = (slot: unknown) =>
  isRecord(slot) && [slot.x, slot.y, slot.width, slot.height].every(isNumber);

/**
 * All three flags must be present as booleans, so `{ forward: true }` alone is refused. No
 * defaults are filled in.
 */
const isFindOptions = (options: unknown): options is Required<FindInPageOptions> =>
  isRecord(options) &&
  ['forward', 'findNext', 'matchCase'].every((name) => typeof options[name] === 'boolean');
