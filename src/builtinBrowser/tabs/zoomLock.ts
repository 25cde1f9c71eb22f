import type { WebContents } from 'electron';

/** Keeps a tab at the zoom of its Hub page: at one of its own it would misplace what lies over it. */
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

/** The engine shares the zoom of a site among all its pages, so a tab may get one from elsewhere. */
export function undoZoom(guest: WebContents): void {
  if (guest.getZoomLevel() !== 0) guest.setZoomLevel(0);
}
