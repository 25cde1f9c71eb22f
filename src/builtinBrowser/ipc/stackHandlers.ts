/** The Hub page's calls for keyboard focus, for a tab's navigation and input, and for agents' steps. */
import type { Size } from 'electron';
import { isRecord } from '../../util/isRecord.ts';
import type { Handlers } from '../../windows/ipc/channelHandlers.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { acknowledgeRemoteControlCommand, pushCursorState } from '../remoteControl.ts';
import { mayOpen } from '../stack/navigation.ts';
import type { WcvCdpMouseParams } from '../stack/protocolInput.ts';
import { redirectEvictedTab } from '../tabs/eviction.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { hubCssMouseToDip, hubZoomFactor } from './hubPixels.ts';
import { isTabKey, requireMainFrame, TabCalls, windowOf } from './tabCalls.ts';

/**
 * Builds the table of channels. `forOwner` checks just the owner, `onLiveTab` also brings an
 * evicted tab back first, and `forInput` in addition drops input whose step has ended. Handlers
 * that take the raw event make their own checks.
 */
export function stackHandlers(
  registry: WcvBrowserRegistry,
  controller: WcvZOrderController,
): Handlers {
  const calls = new TabCalls(registry);
  return {
    ...agentStepHandlers(registry, controller, calls),

    'wcv:set-overlay-active': calls.forOwner(
      ({ tabKey }, active) => controller.setOverlayActive(tabKey, Boolean(active)) ?? null,
    ),
    'wcv:set-portal-overlay-open': (event, open) =>
      controller.setPortalOverlayOpen(windowOf(event), Boolean(open)),
    'wcv:elevate': calls.forOwner(
      ({ tabKey }, reason, focusBrowser) =>
        controller.elevate(tabKey, reason, focusBrowser) ?? null,
    ),
    'wcv:demote': calls.forOwner(({ tabKey }, reason) => controller.demote(tabKey, reason) ?? null),
    'wcv:set-drag-over': calls.forOwner(
      ({ tabKey }, active) => controller.setDragOverActive(tabKey, active) ?? null,
    ),
    'wcv:focus-hub': (event, tabKey) => {
      // `requireOwner` lets a key pass that no tab has, so a malformed one such as 7 has to be
      // refused here.
      if (!isTabKey(tabKey)) throw new Error('Invalid WCV focus-hub request');
      calls.requireOwner(event, tabKey);
      controller.focusHub(tabKey);
    },

    'wcv:navigate': calls.forOwner(({ tabKey, page, window }, url: string) =>
      registry.withOperationPin(tabKey, async () => {
        calls.takeFromRemoteViewer(tabKey);
        // An evicted tab opens the new address at once, without loading its old page first.
        const isElsewhere = mayOpen(url) && redirectEvictedTab(registry.evicted.get(tabKey), url);
        // The redirect has to come before this, because the return loads what the evicted record
        // holds. `mayOpen` is asked first, so a refused address leaves the record as it was.
        const back = registry.rehydrateEvicted(window, page, tabKey);
        // Without this, a failed return would be an unhandled rejection when the next line leaves
        // without awaiting it. The `await` further down still throws.
        back.catch(() => {});
        // Doesn't wait for the return, so a tab that hangs on a silent site can still be sent
        // elsewhere.
        if (!isElsewhere) return controller.navigate(tabKey, url);
        await back;
        return true;
      }),
    ),
    'wcv:send-mouse': calls.forInput(
      ({ tabKey, page }, params: WcvCdpMouseParams, coordinates: unknown) => {
        // Only positions marked `hub-css` are scaled: at a zoom of 1.25, x = 100 becomes 125.
        // Others are passed on unchanged.
        const isInHubPixels = coordinates === 'hub-css' && isRecord(params);
        const inDip = isInHubPixels ? hubCssMouseToDip(params, hubZoomFactor(page)) : params;
        return controller.dispatchMouseEvent(tabKey, inDip);
      },
    ),
    'wcv:send-key': calls.forInput(({ tabKey }, params) =>
      controller.dispatchKeyEvent(tabKey, params),
    ),
    'wcv:insert-text': calls.forInput(({ tabKey }, text) => controller.insertText(tabKey, text)),
    'wcv:capture-page': calls.onLiveTab(({ tabKey }) => controller.capturePage(tabKey)),
    'wcv:set-viewport-size': calls.forOwner(({ tabKey }, size: unknown) => {
      // Null is a valid value here besides a size, but undefined is not. `{ width: 1 }` fails
      // because its height is missing.
      if (size !== null && !isSize(size)) throw new Error('Invalid WCV viewport size');
      return controller.setViewportSize(tabKey, size);
    }),

    'wcv:push-cursor-state': (event, tabKey, state) => {
      if (isTabKey(tabKey)) calls.requireOwner(event, tabKey);
      requireMainFrame(event);
      pushCursorState(registry, tabKey, state);
    },
    'wcv:remote-control-command-ack': (event, acknowledgement) => {
      // An acknowledgement names no tab, so there is no owner to compare and the calling frame is
      // checked instead.
      requireMainFrame(event);
      return acknowledgeRemoteControlCommand(event.sender, acknowledgement);
    },
    'wcv:reclaim-remote-control': (event, tabKey, options = {}) => {
      if (isTabKey(tabKey)) calls.requireOwner(event, tabKey);
      requireMainFrame(event);
      // Omitted options become `{}` and give false. Options that are no record, such as null, give
      // null, which the check for a boolean below refuses.
      const { disconnectStream = false } = isRecord(options) ? options : { disconnectStream: null };
      if (!isTabKey(tabKey) || typeof disconnectStream !== 'boolean') {
        throw new Error('Invalid WCV reclaim-remote-control request');
      }
      if (disconnectStream) registry.requestRemoteStreamDisconnect(tabKey);
      else registry.requestRemoteControlRevocation(tabKey, 'local-reclaim');
    },
  };
}

/**
 * Begins and ends agents' steps. An evicted tab must come back first; if the step is ended, started again
 * or the Hub page reloaded meanwhile, it doesn't begin.
 */
function agentStepHandlers(
  registry: WcvBrowserRegistry,
  controller: WcvZOrderController,
  calls: TabCalls,
): Handlers {
  // Holds the latest start per tab that is still waiting. A symbol is unique, so after start, end
  // and start again the first start no longer matches.
  const latestStarts = new Map<string, symbol>();
  // `onLiveTab` runs this once the tab is back, so `isWanted` is asked after the wait and not when
  // the call came in. An overtaken start changes nothing and answers with the current state.
  const begin = calls.onLiveTab(({ tabKey }, isWanted: () => boolean) => {
    if (!isWanted()) return controller.getState(tabKey) ?? null;
    latestStarts.delete(tabKey);
    return controller.setAgentControlling(tabKey, true) ?? null;
  });
  return {
    'wcv:set-agent-controlling': (event, key, active) => {
      // `begin` checks the owner too, but that would be too late: the map is changed before it
      // runs.
      calls.requireOwner(event, key);
      const tabKey = key as string;
      // An end doesn't wait for the tab. Deleting the entry cancels a start that is still waiting,
      // which would otherwise switch control on after the end.
      if (!active) {
        latestStarts.delete(tabKey);
        return controller.setAgentControlling(tabKey, false) ?? null;
      }
      const start = Symbol(tabKey);
      latestStarts.set(tabKey, start);
      const pane = registry.paneOf(windowOf(event));
      // The number is copied now, while `pane` is read again later. If the epoch goes from 3 to 4
      // during the wait, the start is off.
      const { resetEpoch } = pane;
      const isWanted = () => latestStarts.get(tabKey) === start && pane.resetEpoch === resetEpoch;
      return begin(event, key, isWanted);
    },
  };
}

/**
 * NaN and Infinity are refused, but the range isn't checked here.
 */
const isSize = (size: unknown): size is Size =>
  isRecord(size) && Number.isFinite(size.width) && Number.isFinite(size.height);
