import { type Api, type Callback, type PageMessages, subscribe } from './messages.ts';

const CONNECT_FAILURE = {
  ok: false,
  code: 'UNKNOWN',
  message: "Couldn't connect to the SSH host. See the app log.",
};

interface ConnectOptions {
  intent?: unknown;
  configFile?: unknown;
  onProgress?: unknown;
}

/** The members of `sshRemote` in local pages that need more than a channel. */
export function createLocalSshRemoteAPI(ipcRenderer: PageMessages): Api {
  const progress = new Map<number, Callback>();
  // Begins at random, so that late progress of the previous document matches no new call.
  let lastRequestId = Math.floor(Math.random() * 2 ** 30);

  subscribe(ipcRenderer, 'ssh:progress', (value) => {
    const { requestId, message } = (value ?? {}) as { requestId?: unknown; message?: unknown };
    if (typeof requestId !== 'number' || typeof message !== 'string') return;
    quietly(() => progress.get(requestId)?.(message));
  });

  return {
    kind: 'local',
    listHosts: (options?: ConnectOptions) =>
      ipcRenderer.invoke('ssh:list-hosts', { configFile: options?.configFile }),
    forgetRecentHost: async ({ host, configFile }: { host: unknown; configFile: unknown }) =>
      ipcRenderer.invoke('ssh:forget-recent-host', { host, configFile }),
    async connect(host: unknown, options?: ConnectOptions | null) {
      const { intent, configFile, onProgress } = options ?? {};
      lastRequestId += 1;
      const requestId = lastRequestId;
      if (typeof onProgress === 'function') progress.set(requestId, onProgress as Callback);
      try {
        return await ipcRenderer.invoke('ssh:connect', host, { requestId, intent, configFile });
      } catch {
        return CONNECT_FAILURE;
      } finally {
        progress.delete(requestId);
      }
    },
  };
}

/** The members of `sshRemote` in pages of SSH hosts that need more than a channel. */
export function createRemoteSshRemoteAPI(ipcRenderer: PageMessages): Api {
  const listeners = new Set<Callback>();

  // The main process keeps the intent until a listener takes it, and gives it only once.
  async function takeIntent() {
    const intent = await ipcRenderer.invoke('ssh:take-intent').catch(() => undefined);
    if (intent !== 'newProject') return;
    for (const listener of [...listeners]) quietly(() => listener(intent));
  }
  subscribe(ipcRenderer, 'ssh:intent', () => {
    if (listeners.size > 0) takeIntent();
  });

  return {
    kind: 'ssh',
    onIntent(callback: unknown) {
      if (typeof callback !== 'function') return () => {};
      const listener = callback as Callback;
      listeners.add(listener);
      takeIntent();
      return () => {
        listeners.delete(listener);
      };
    },
    openLocalWindow: () => ipcRenderer.invoke('ssh:open-local-window').then(nothing, nothing),
  };
}

const nothing = () => undefined;

/** Calls a callback of the page, whose errors must not stop this script. */
function quietly(run: () => void) {
  try {
    run();
  } catch {}
}
