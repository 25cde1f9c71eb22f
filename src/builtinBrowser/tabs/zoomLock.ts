import type { WebContents } from 'electron';

/** Keeps a tab at the zoom of its Hub page, or what that draws over the tab would be misplaced. */
export function lockZoom(guest: WebContents): void {
  const lock = () => {
    undoZoom(guest);
    guest.setVisualZoomLevelLimits(1, 1).catch(() => {});
  };
  lock();
  guest.on('did-navigate', lock);
  guest.on('dom-ready', () => undoZoom(guest));
  guest.on('did-finish-load', () => undoZoom(guest));
  guest.on('zoom-changed', (event) => {
    event.preventDefault();
    undoZoom(guest);
  });
}

/** Resets the tab's zoom. The engine shares one zoom level among all pages of a site. */
export function undoZoom(guest: WebContents): void {
  if (guest.getZoomLevel() !== 0) guest.setZoomLevel(0);
}
