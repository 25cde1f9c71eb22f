import type { View } from 'electron';
import { getHubClipView } from '../windows/registry.ts';
import type { WcvTabEntry } from './tabs/tab.ts';

/** Adds the view to the container at the index, or moves it there. */
export function placeAt(container: View, view: View, index: number): void {
  container.addChildView(view, index);
  if (container.children[index] === view) return;
  // A child that is added again can end up on top, whatever the index says.
  container.removeChildView(view);
  container.addChildView(view, index);
}

export function removeFromWindow({ view, parentWindow }: WcvTabEntry): void {
  if (parentWindow.isDestroyed()) return;
  getHubClipView(parentWindow)?.removeChildView(view);
  parentWindow.contentView.removeChildView(view);
}
