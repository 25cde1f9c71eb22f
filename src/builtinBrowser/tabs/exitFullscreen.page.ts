/**
 * Ends the document's fullscreen, if any; a rejection is ignored.
 */
export function run(): void {
  if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
}
