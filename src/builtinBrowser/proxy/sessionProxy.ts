import { join } from 'node:path';
import { app, type Session, session } from 'electron';
import { isScriptJailSession } from '../../guest/jail/jailSession.ts';
import { holdRequestsUntil } from '../../guest/session/beforeRequest.ts';
import { loadTessmarkPacDataUri, subfolders } from './tessmarkPac.ts';

/** Session of tabs that are opened before the Hub page knows its user. */
const ANONYMOUS_WEBVIEW_PARTITION = 'persist:hub-browser-anonymous';
const WEBVIEW_PARTITION_DIR_PREFIX = 'hub-browser-';

type ConfigureSession = (session: Session | undefined) => Promise<void>;

/**
 * Makes the function that sets this machine's proxy script for a session of tabs, once for each session.
 * The session's requests wait until that is done. The script is looked for once in a run. Never rejects.
 */
export function createWebviewProxyConfigurator(
  resolvePac: () => string | undefined = loadTessmarkPacDataUri,
  options: { defaultSession?: Session } = {},
): ConfigureSession {
  const setups = new WeakMap<Session, Promise<void>>();
  let pac: { uri?: string } | undefined;

  const findPac = () => {
    const uri = resolvePac();
    if (!uri) {
      console.info(
        '[TessmarkPAC] No local Tessmark PAC file found; skipping webview proxy configuration.',
      );
    }
    return { uri };
  };

  return (target) => {
    const { defaultSession } = 'defaultSession' in options ? options : session;
    if (!target || target === defaultSession || isScriptJailSession(target)) {
      return Promise.resolve();
    }
    const known = setups.get(target);
    if (known) return known;
    pac ??= findPac();
    if (!pac.uri) return Promise.resolve();
    const pacScript = pac.uri;
    const setup = Promise.try(() => target.setProxy({ mode: 'pac_script', pacScript })).catch(
      (error) => {
        setups.delete(target);
        console.warn('[TessmarkPAC] Failed to configure webview session proxy:', error);
      },
    );
    setups.set(target, setup);
    holdRequestsUntil(target, setup);
    return setup;
  };
}

interface PartitionOptions {
  fromPartition?: (partition: string) => Session;
  userDataPath?: string;
}

/** Sets the proxy of all sessions of tabs that are on the disk, before any tab loads a page. */
export async function preconfigureWebviewPartitionProxies(
  configureSession: ConfigureSession,
  {
    fromPartition = session.fromPartition,
    userDataPath = app.getPath('userData'),
  }: PartitionOptions = {},
): Promise<void> {
  const known = subfolders(join(userDataPath, 'Partitions'))
    .filter((name) => name.startsWith(WEBVIEW_PARTITION_DIR_PREFIX))
    .map((name) => `persist:${name}`);
  const partitions = new Set([ANONYMOUS_WEBVIEW_PARTITION, ...known]);
  await Promise.all([...partitions].map((name) => configureSession(fromPartition(name))));
}
