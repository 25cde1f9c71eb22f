// Command-line arguments of a Hub page's renderer process. `hubWindow.ts` adds them, and the page's bridge reads them.

/** Begins the argument that says whose page it is: `ssh` follows for the page of an SSH host. */
export const BACKEND_SWITCH = '--vmr-backend=';
export const CUSTOM_WINDOW_CONTROLS_ARG = '--vmr-custom-window-controls=1';
export const WCV_THREE_LAYER_STACK_ARG = '--vmr-wcv-three-layer-stack=1';

/** Whether a page with these arguments belongs to an SSH host. The first argument with the switch decides. */
export function isRemotePage(pageArguments: readonly string[]): boolean {
  return pageArguments.find((text) => text.startsWith(BACKEND_SWITCH)) === `${BACKEND_SWITCH}ssh`;
}
