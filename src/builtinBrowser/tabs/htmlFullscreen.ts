/** Fullscreen of an element in a tab's page, which then fills the whole window. */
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
  // A listener may take the tab out of fullscreen again.
  for (const listener of [...tab.registry.htmlFullscreenListeners]) listener(tab, true);
  fitToWindow(tab);
}

/** Gives a tab in fullscreen the size of its window. */
export function fitToWindow(tab: WcvTabEntry): void {
  const { htmlFullscreen, visible, guest, view, pane } = tab;
  if (!htmlFullscreen || !visible || guest.isDestroyed()) return;
  tab.appliedBoundsDip = undefined;
  if (pane.clip) pane.layOut();
  else view.setBounds(fullscreenBounds(tab));
}

/** Takes the tab out of fullscreen. With `askPage` the page's element has to leave it, too. */
export function leaveFullscreen(tab: WcvTabEntry, askPage: boolean): void {
  const wasFullscreen = tab.htmlFullscreen;
  tab.htmlFullscreen = false;
  if (askPage) askToLeave(tab);
  // Without waiting for the page, which may leave late or never.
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
    // `layOut` sizes only the shown tab and those that remote viewers watch.
    if (!visible && !guest.isDestroyed()) sizeInClip(tab, pane.sizeFor(tab.wantedSize));
    pane.layOut();
  } else if (visible && boundsDip && !guest.isDestroyed()) {
    tab.appliedBoundsDip = boundsDip;
    view.setBounds(boundsDip);
  }
}
