/**
 * States of an update as they are sent to the Hub page, which takes unknown ones for "idle". `Disabled`, `Downloaded`
 * and `Updating` are never sent.
 */
export const UpdateState = {
  Idle: 'idle',
  Disabled: 'disabled',
  CheckingForUpdates: 'checking for updates',
  AvailableForDownload: 'available for download',
  Downloading: 'downloading',
  Downloaded: 'downloaded',
  Updating: 'updating',
  Ready: 'ready',
} as const;
export type UpdateState = (typeof UpdateState)[keyof typeof UpdateState];

export interface UpdateStatus {
  type: UpdateState;
  update?: { version: string };
}

/** The states in which a newer version is known to exist. */
export const UPDATE_PENDING_STATES: readonly UpdateState[] = [
  UpdateState.AvailableForDownload,
  UpdateState.Downloading,
  UpdateState.Ready,
];

/** Labels of the application menu's update item. */
export const MenuUpdateStep = {
  CheckForUpdates: 'Check for Updates',
  CheckingForUpdates: 'Checking for Updates...',
  DownloadingUpdate: 'Downloading Update...',
  RestartToUpdate: 'Restart to Update',
} as const;
export type MenuUpdateStep = (typeof MenuUpdateStep)[keyof typeof MenuUpdateStep];
