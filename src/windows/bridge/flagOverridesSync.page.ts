import type { IpcRenderer, WebFrame } from 'electron';
import { type PageMessages, subscribe } from './messages.ts';

const FLAG_KEY = 'tarrow.developer.customFlagOverrides';
const MIG_KEY = `${FLAG_KEY}.migrated`;
const WRITE_EV = 'vmr-flag-overrides-write';

type Items = Record<string, unknown>;

interface MirrorElectron {
  ipcRenderer: PageMessages & Pick<IpcRenderer, 'sendSync'>;
  webFrame: Pick<WebFrame, 'executeJavaScript'>;
}

/** Returns the text if it is a JSON object, else null. */
function parseFlags(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  try {
    const flags: unknown = JSON.parse(value);
    return typeof flags === 'object' && flags !== null && !Array.isArray(flags) ? value : null;
  } catch {
    return null;
  }
}

/**
 * Keeps the developer's flag overrides in the page's local storage equal to those in the main store. Local storage
 * alone would lose them, as the language server's port, and so the page's origin, changes with each run.
 */
export function installCustomFlagOverridesSync(electron: MirrorElectron): void {
  const { protocol, hostname } = location;
  const isHubAddress =
    /^https?:$/.test(protocol) && (hostname === '127.0.0.1' || hostname === 'localhost');
  if (!isHubAddress || window !== window.top) return;
  try {
    mirror(electron);
  } catch {
    // The page has no local storage, or the main store can't be read.
  }
}

function mirror({ ipcRenderer, webFrame }: MirrorElectron) {
  const items: unknown = ipcRenderer.sendSync('storage:get-items-sync');
  // Taken for an empty store, a failed read would make the page overwrite what the store holds.
  if (!isRecord(items)) return;

  const migrated = Object.hasOwn(items, MIG_KEY) || Object.hasOwn(items, FLAG_KEY);
  const stored = parseFlags(items[FLAG_KEY]);
  const raw = localStorage.getItem(FLAG_KEY);
  const local = parseFlags(raw);

  /** The value that both had when they were last equal. Null means that there are no overrides. */
  let synced = migrated ? stored : local;
  let ownWrites = 0;
  let applying = false;

  if (stored !== null && raw !== stored) localStorage.setItem(FLAG_KEY, stored);
  else if (!migrated && local !== null) writeToStore(local);
  else if (migrated && stored === null && raw !== null) localStorage.removeItem(FLAG_KEY);

  for (const event of [WRITE_EV, 'pagehide', 'beforeunload', 'visibilitychange']) {
    window.addEventListener(event, pageToStore);
  }
  runInPage(hookWrites, FLAG_KEY, WRITE_EV);
  subscribe(ipcRenderer, 'storage:changed', storeToPage);

  function writeToStore(value: string | null) {
    ownWrites += 1;
    const settled = () => {
      ownWrites -= 1;
    };
    ipcRenderer
      .invoke('storage:update-items', { [FLAG_KEY]: value, [MIG_KEY]: 'true' })
      .then(settled, settled);
  }

  function pageToStore() {
    if (applying) return;
    try {
      const text = localStorage.getItem(FLAG_KEY);
      const value = parseFlags(text);
      const invalid = text !== null && value === null;
      if (invalid || value === synced) return;
      synced = value;
      writeToStore(value);
    } catch {
      // Local storage may be gone while the page unloads.
    }
  }

  function storeToPage(changes: unknown) {
    if (!isRecord(changes) || !Object.hasOwn(changes, FLAG_KEY)) return;
    const value = parseFlags(changes[FLAG_KEY]);
    if (value === null && changes[FLAG_KEY] !== null) return;
    try {
      const current = localStorage.getItem(FLAG_KEY);
      if (current === value) {
        synced = value;
        return;
      }
      // This page, or another one of its origin, has written a newer value since.
      if (ownWrites > 0 || current !== synced) return;
      synced = value;
      applying = true;
      if (value === null) localStorage.removeItem(FLAG_KEY);
      else localStorage.setItem(FLAG_KEY, value);
      runInPage(announceChange, FLAG_KEY, value);
    } catch {
      // Local storage may be gone while the page unloads.
    } finally {
      applying = false;
    }
  }

  /** Runs a function in the page's main world. It is sent as text, and may use only its arguments. */
  function runInPage<A extends (string | null)[]>(run: (...args: A) => void, ...args: A) {
    webFrame.executeJavaScript(`(${run})(...${JSON.stringify(args)})`).catch(() => {});
  }
}

/** Wraps the page's storage functions, to dispatch an event as soon as the page writes the overrides. */
function hookWrites(flagKey: string, writeEvent: string) {
  const { prototype } = Storage;
  const marker = '__vmrFlagHook';
  if (marker in prototype) return;
  Object.defineProperty(prototype, marker, { value: 1 });
  const storage = localStorage;
  for (const name of ['setItem', 'removeItem', 'clear'] as const) {
    const write = prototype[name] as (...args: unknown[]) => void;
    prototype[name] = function (this: Storage, ...args: unknown[]) {
      write.apply(this, args);
      if (this !== storage || (name !== 'clear' && String(args[0]) !== flagKey)) return;
      window.dispatchEvent(new Event(writeEvent));
    };
  }
}

/** Has the page read the overrides again, by the event that tells of another page's change. */
function announceChange(key: string | null, newValue: string | null) {
  window.dispatchEvent(new StorageEvent('storage', { key, newValue, storageArea: localStorage }));
}

function isRecord(value: unknown): value is Items {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
