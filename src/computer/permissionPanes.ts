/** The pages of the macOS settings with the permissions that computer use needs. */
const LIST_URLS = {
  accessibility: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility',
  screenRecording: 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture',
};

export type PermissionPane = keyof typeof LIST_URLS;

export const PERMISSION_PANES = Object.keys(LIST_URLS) as PermissionPane[];

/** Checks the name from a Hub page. Such pages can't choose an address themselves. */
export function requirePane(pane: unknown): asserts pane is PermissionPane {
  if (!PERMISSION_PANES.includes(pane as PermissionPane)) {
    throw new Error('computer permissions: unknown settings pane');
  }
}

export const permissionPaneUrl = (pane: PermissionPane) => LIST_URLS[pane];
