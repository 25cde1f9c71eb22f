/** The session of the jail pages, without network access and permissions. */
import { randomUUID } from 'node:crypto';
import { type Session, session } from 'electron';

/** A random name, so that no `<webview>` in a Hub page can join the session. */
export const SCRIPT_JAIL_PARTITION = `vmr-script-jail-${randomUUID()}`;
/** A proxy address at which nothing listens. */
export const SCRIPT_JAIL_BLACKHOLE_PROXY_RULES = 'http://127.0.0.1:9';
/** Removes Chromium's implicit rule that requests to this computer bypass the proxy. */
export const SCRIPT_JAIL_BLACKHOLE_PROXY_BYPASS_RULES = '<-loopback>';

let jailSessionInstance: Session | undefined;

/**
 * Whether the session is the jail's, which the hooks for other sessions must leave alone. Still false while
 * Electron announces its creation.
 */
export const isScriptJailSession = (session: Session | undefined): boolean =>
  session !== undefined && session === jailSessionInstance;

export function getScriptJailSession(): Session {
  jailSessionInstance ??= session.fromPartition(SCRIPT_JAIL_PARTITION, { cache: false });
  return jailSessionInstance;
}

/** Removes the preload scripts that other components have registered, and returns their number. */
export function removeFrameScripts(jailSession: Session): number {
  const scripts = jailSession.getPreloadScripts();
  for (const { id } of scripts) {
    try {
      jailSession.unregisterPreloadScript(id);
    } catch {
      // The check below finds scripts that are still registered.
    }
  }
  if (jailSession.getPreloadScripts().length > 0) {
    throw new Error('Script jail session has unexpected preload scripts registered');
  }
  return scripts.length;
}

/** Replaces all request hooks and permission handlers of the session by ones that refuse everything. */
export async function closeOffSession(jailSession: Session): Promise<void> {
  jailSession.webRequest.onBeforeRequest((_details, answer) => answer({ cancel: true }));
  jailSession.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
  jailSession.setPermissionCheckHandler(() => false);
  await jailSession.setProxy({
    mode: 'fixed_servers',
    proxyRules: SCRIPT_JAIL_BLACKHOLE_PROXY_RULES,
    proxyBypassRules: SCRIPT_JAIL_BLACKHOLE_PROXY_BYPASS_RULES,
  });
}
