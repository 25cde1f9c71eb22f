import { ipcMain, type WebContents } from 'electron';
import { isRecord } from '../../../util/isRecord.ts';
import { isRemoteContents, remoteBackendOf } from '../../../windows/backends.ts';
import { type Guard, handleChannels } from '../../../windows/ipc/channelHandlers.ts';
import { isLocalHubTopFrame, windowForSender } from '../../../windows/ipc/senders.ts';
import { RemoteError } from '../../errors/remoteError.ts';
import type { NamedHost } from '../namedHost.ts';
import type { ConnectIntent, RemoteManager } from '../remoteManager.ts';

/** Characters in a host's name as a page sends it. */
const MAX_HOST_INPUT = 1024;
/** Bytes in a config file's path as a page sends it. */
const MAX_CONFIG_FILE_INPUT = 4096;

const BAD_HOST = 'Enter an SSH host, for example "devbox" or "user@host".';
const BAD_CONFIG_FILE = 'The SSH config file must be a path of at most 4 KiB.';

const SSH_CONNECT_INTENTS: readonly unknown[] = ['newProject'] satisfies ConnectIntent[];

/** Allows only the main frames of local Hub pages. */
const localPageOnly: Guard = (channel, event) => {
  if (!isLocalHubTopFrame(event)) {
    throw new Error(`${channel} is only available in local windows`);
  }
};
/** Allows all frames of an SSH window's page, since all of them come from the host. */
const sshOnly: Guard = (channel, { sender }) => {
  if (!remoteBackendOf(sender)) throw new Error(`${channel} is only available in SSH windows`);
};

/** Registers the IPC handlers with which Hub pages work with SSH hosts. */
export function registerSshBridgeIpc(manager: RemoteManager): void {
  handleChannels(
    ipcMain,
    {
      'ssh:get-state': (event) => {
        // `getState` tells a host's page only of its own host.
        if (!isRemoteContents(event.sender)) localPageOnly('ssh:get-state', event);
        return manager.getState(event.sender);
      },
      'ssh:list-hosts': async (_event, options) => {
        const chosen = configFileOf(options);
        if (!chosen) throw new RemoteError('INVALID_DESTINATION', BAD_CONFIG_FILE);
        return manager.listHosts(chosen.configFile);
      },
      'ssh:forget-recent-host': (_event, entry) => manager.forgetRecentHost(hostEntryOf(entry)),
      'ssh:choose-config-file': ({ sender }) => manager.chooseConfigFile(sender),
      'ssh:connect': ({ sender }, host, options) => connect(manager, sender, host, options),
      'ssh:take-intent': ({ sender }) => manager.takeIntent(sender),
      'ssh:stop-server': ({ sender }) => manager.stopServer(sender),
      'ssh:message-box': async (event, kind, text) => {
        const box = { isQuestion: kind === 'confirm', text: typeof text === 'string' ? text : '' };
        event.returnValue = await manager.questions.showPageBox(event.sender, box);
      },
      'ssh:open-local-window': ({ sender }) => {
        // Otherwise a host's page could interrupt the user, who works elsewhere.
        if (!windowForSender(sender)?.isFocused()) {
          throw new Error('ssh:open-local-window is only available while the window is focused');
        }
        manager.openLocalWindow();
      },
    },
    { hub: localPageOnly, ssh: sshOnly },
  );
}

async function connect(
  manager: RemoteManager,
  sender: WebContents,
  host: unknown,
  options: unknown,
) {
  const refuse = (message: string) => ({ ok: false, code: 'INVALID_DESTINATION', message });
  if (typeof host !== 'string' || host.length > MAX_HOST_INPUT) return refuse(BAD_HOST);
  const chosen = configFileOf(options);
  if (!chosen) return refuse(BAD_CONFIG_FILE);
  const { requestId, intent } = isRecord(options) ? options : {};
  const hasRequestId = Number.isSafeInteger(requestId) && Number(requestId) > 0;
  const onProgress = (message: string) => {
    if (!hasRequestId || sender.isDestroyed()) return;
    sender.send('ssh:progress', { requestId, message });
  };
  return manager.connect(sender, host, onProgress, { ...chosen, intent: intentOf(intent) });
}

function intentOf(intent: unknown): ConnectIntent | undefined {
  if (intent === undefined || intent === null) return undefined;
  if (SSH_CONNECT_INTENTS.includes(intent)) return intent as ConnectIntent;
  console.warn('[SSH] Ignoring an unknown connect intent.');
  return undefined;
}

/** The config file in a page's options. Undefined if it is invalid, and an empty object if there is none. */
function configFileOf(options: unknown): { configFile?: string } | undefined {
  const { configFile } = isRecord(options) ? options : {};
  if (configFile === undefined || configFile === null) return {};
  if (typeof configFile !== 'string') return undefined;
  return Buffer.byteLength(configFile) <= MAX_CONFIG_FILE_INPUT ? { configFile } : undefined;
}

function hostEntryOf(entry: unknown): NamedHost {
  const { host } = isRecord(entry) ? entry : {};
  const chosen = configFileOf(entry);
  if (typeof host === 'string' && host && host.length <= MAX_HOST_INPUT && chosen) {
    return { host, ...chosen };
  }
  throw new Error('Invalid SSH host entry');
}
