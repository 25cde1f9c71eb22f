import type { SleepBlocker } from './sleepBlocker.ts';
import type { Changes, StorageManager } from './storageManager.ts';

/** The settings' keys in the main store, where they are kept as "true" or "false". */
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

/** Elsewhere than on macOS a tray icon is easy to miss, so closing the last window quits. */
export const defaultSettings = (platform = process.platform) =>
  ({
    runInBackground: platform === 'darwin',
    keepComputerAwake: false,
    autoCheckForUpdates: true,
  }) satisfies Record<SettingKey, boolean>;

export const DEFAULTS: Readonly<Record<SettingKey, boolean>> = defaultSettings();

export interface SettingsServiceOptions {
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
    // Synchronously: a slow first read could undo an update that came after it.
    this.applySideEffects(storageManager.getItemsSync());
  }

  applySideEffects(settings: Changes): void {
    const keepAwake = readSetting(settings, SettingKey.KEEP_COMPUTER_AWAKE);
    if (keepAwake !== undefined) this.#sleepBlocker.shouldKeepComputerAwake(keepAwake);
  }

  async getSetting(key: SettingKey): Promise<boolean> {
    return (await this.#storageManager.getItems())[key] === 'true';
  }

  /** Hears of every update that holds the key, even one that repeats its value. */
  onSettingChanged(key: SettingKey, listener: (value: boolean) => void): { dispose(): void } {
    return this.#storageManager.onDidChange((changes) => {
      const value = readSetting(changes, key);
      if (value !== undefined) listener(value);
    });
  }
}

/** Nothing when the record doesn't hold the key; its default when the key was deleted. */
function readSetting(settings: Changes, key: SettingKey): boolean | undefined {
  const text = settings[key];
  if (text === undefined) return undefined;
  return text === null ? DEFAULTS[key] : text === 'true';
}
