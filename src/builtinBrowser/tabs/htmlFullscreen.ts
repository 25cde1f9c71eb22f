/** A page's element may take the whole window. */
import {
  executeScriptInIsolatedWorldWhenReady,
  POPUP_GUARD_ISOLATED_WORLD_ID,
} from '../../guest/scripts/isolatedWorlds.ts';
import { pageCall } from '../../util/pageCall.ts';
import { fullscreenBounds, sizeInClip } from './clipGeometry.ts';
import type { WcvTabEntry } from './tab.ts';

export function enterFullscreen(tab: WcvTabEntry): void {
  tab.pane.takeScreen(tab);
  const isUnready = tab.pane.clip !== undefined && !tab.reveal.isReady;
  if (!tab.visible || tab.isAgentStepActive || isUnready) {
    leaveFullscreen(tab, true);
    return;
  }
  tab.htmlFullscreen = true;
  // One of them may refuse it at once.
  for (const listener of [...tab.registry.htmlFullscreenListeners]) listener(tab, true);
  fitToWindow(tab);
}

export function fitToWindow(tab: WcvTabEntry): void {
  const { htmlFullscreen, visible, guest, view, pane } = tab;
  if (!htmlFullscreen || !visible || guest.isDestroyed()) return;
  tab.appliedBoundsDip = undefined;
  if (pane.clip) pane.layOut();
  else view.setBounds(fullscreenBounds(tab));
}

/** Takes the tab out of fullscreen. The page may still be in it, and is asked to leave if need be. */
export function leaveFullscreen(tab: WcvTabEntry, askPage: boolean): void {
  const wasFullscreen = tab.htmlFullscreen;
  tab.htmlFullscreen = false;
  if (askPage) askToLeave(tab);
  // The page may leave late, or never.
  tab.pane.giveScreenBack(tab);
  if (!wasFullscreen) return;
  giveBackSlot(tab);
  for (const listener of [...tab.registry.htmlFullscreenListeners]) listener(tab, false);
}

function askToLeave({ guest }: WcvTabEntry): void {
  if (guest.isDestroyed()) return;
  const scripts = [{ code: pageCall('exitFullscreen') }];
  executeScriptInIsolatedWorldWhenReady(guest, POPUP_GUARD_ISOLATED_WORLD_ID, scripts).catch(
    () => {},
  );
}

function giveBackSlot(tab: WcvTabEntry): void {
  const { guest, view, pane, visible, boundsDip } = tab;
  if (pane.clip) {
    tab.appliedBoundsDip = undefined;
    // The window sizes only the shown tab and those that somebody watches.
    if (!visible && !guest.isDestroyed()) sizeInClip(tab, pane.sizeFor(tab.wantedSize));
    pane.layOut();
  } else if (visible && boundsDip && !guest.isDestroyed()) {
    tab.appliedBoundsDip = boundsDip;
    view.setBounds(boundsDip);
  }
}
