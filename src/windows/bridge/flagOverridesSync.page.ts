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

/** The same text when it holds a JSON object, else null. */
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
 * Keeps the developer's flag overrides of the page's local storage equal to a copy in the main
 * store. Local storage belongs to an origin, and the origin's port changes with every run of the
 * language server.
 */
export function installCustomFlagOverridesSync(electron: MirrorElectron): void {
  const { protocol, hostname } = location;
  const isHubAddress =
    /^https?:$/.test(protocol) && (hostname === '127.0.0.1' || hostname === 'localhost');
  if (!isHubAddress || window !== window.top) return;
  try {
    mirror(electron);
  } catch {
    // Without local storage or the store there is nothing to keep equal.
  }
}

function mirror({ ipcRenderer, webFrame }: MirrorElectron) {
  const items: unknown = ipcRenderer.sendSync('storage:get-items-sync');
  // A failed read must never pass for a fresh installation: it would delete what the store holds.
  if (!isRecord(items)) return;

  const migrated = Object.hasOwn(items, MIG_KEY) || Object.hasOwn(items, FLAG_KEY);
  const stored = parseFlags(items[FLAG_KEY]);
  const raw = localStorage.getItem(FLAG_KEY);
  const local = parseFlags(raw);

  /** The value that page and store last agreed on; null stands for no overrides. */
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
      // What this page or another one of its origin has written since is newer than the push.
      if (ownWrites > 0 || current !== synced) return;
      synced = value;
      applying = true;
      if (value === null) localStorage.removeItem(FLAG_KEY);
      else localStorage.setItem(FLAG_KEY, value);
      runInPage(announceChange, FLAG_KEY, value);
    } catch {
      // As above.
    } finally {
      applying = false;
    }
  }

  /** Runs a function that needs nothing but its arguments in the page's own world. */
  function runInPage<A extends (string | null)[]>(run: (...args: A) => void, ...args: A) {
    webFrame.executeJavaScript(`(${run})(...${JSON.stringify(args)})`).catch(() => {});
  }
}

/** Tells the bridge at once, in the same turn, when the page writes the overrides. */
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

/** The page's own listeners read the overrides again, as if another page had written them. */
function announceChange(key: string | null, newValue: string | null) {
  window.dispatchEvent(new StorageEvent('storage', { key, newValue, storageArea: localStorage }));
}

function isRecord(value: unknown): value is Items {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
