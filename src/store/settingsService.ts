import type { SleepBlocker } from './sleepBlocker.ts';
import type { Changes, StorageManager } from './storageManager.ts';

/** Keys of the settings in the main store. Their values are "true" or "false". */
export const SettingKey = {
  RUN_IN_BACKGROUND: 'runInBackground',
  KEEP_COMPUTER_AWAKE: 'keepComputerAwake',
  AUTO_CHECK_FOR_UPDATES: 'autoCheckForUpdates',
} as const;
export type SettingKey = (typeof SettingKey)[keyof typeof SettingKey];

/** The settings that the pages of SSH hosts may read. */
export const SHARED_WITH_HOSTS: readonly string[] = [
  SettingKey.RUN_IN_BACKGROUND,
  SettingKey.KEEP_COMPUTER_AWAKE,
  SettingKey.AUTO_CHECK_FOR_UPDATES,
];

/** Only on macOS does the application go on without windows: elsewhere users easily miss its tray icon. */
export const defaultSettings = (platform = process.platform) =>
  ({
    runInBackground: platform === 'darwin',
    keepComputerAwake: false,
    autoCheckForUpdates: true,
  }) satisfies Record<SettingKey, boolean>;

export const DEFAULTS: Readonly<Record<SettingKey, boolean>> = defaultSettings();

interface SettingsServiceOptions {
  /** The main store, made with `DEFAULTS`. */
  storageManager: StorageManager;
  sleepBlocker: SleepBlocker;
}

export class SettingsService {
  readonly #storageManager: StorageManager;
  readonly #sleepBlocker: SleepBlocker;

  constructor({ storageManager, sleepBlocker }: SettingsServiceOptions) {
    this.#storageManager = storageManager;
    this.#sleepBlocker = sleepBlocker;
    storageManager.onDidChange((changes) => this.applySideEffects(changes));
    // Read synchronously, since a slow first read could undo an update that came after it.
    this.applySideEffects(storageManager.getItemsSync());
  }

  applySideEffects(settings: Changes): void {
    const keepAwake = readSetting(settings, SettingKey.KEEP_COMPUTER_AWAKE);
    if (keepAwake !== undefined) this.#sleepBlocker.shouldKeepComputerAwake(keepAwake);
  }

  async getSetting(key: SettingKey): Promise<boolean> {
    return (await this.#storageManager.getItems())[key] === 'true';
  }

  /** Calls the listener for every update of the setting, even if its value stays the same. */
  onSettingChanged(key: SettingKey, listener: (value: boolean) => void): { dispose(): void } {
    return this.#storageManager.onDidChange((changes) => {
      const value = readSetting(changes, key);
      if (value !== undefined) listener(value);
    });
  }
}

/** A setting's value in these changes: its default if it was deleted, undefined if it isn't among them. */
function readSetting(settings: Changes, key: SettingKey): boolean | undefined {
  const text = settings[key];
  if (text === undefined) return undefined;
  return text === null ? DEFAULTS[key] : text === 'true';
}
