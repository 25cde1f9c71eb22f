/** The private session of the jail's pages, which leads nowhere and allows nothing. */
import { randomUUID } from 'node:crypto';
import { type Session, session } from 'electron';

/** Random, so that no embedded view of a Hub page can name it. */
export const SCRIPT_JAIL_PARTITION = `vmr-script-jail-${randomUUID()}`;
/** Nothing answers there. */
export const SCRIPT_JAIL_BLACKHOLE_PROXY_RULES = 'http://127.0.0.1:9';
/** Takes away the engine's own exception for this machine's addresses. */
export const SCRIPT_JAIL_BLACKHOLE_PROXY_BYPASS_RULES = '<-loopback>';

let jailSessionInstance: Session | undefined;

/** Whether no rule for other sessions may touch this one. Not yet true while it is being made. */
export const isScriptJailSession = (session: Session | undefined): boolean =>
  session !== undefined && session === jailSessionInstance;

export function getScriptJailSession(): Session {
  jailSessionInstance ??= session.fromPartition(SCRIPT_JAIL_PARTITION, { cache: false });
  return jailSessionInstance;
}

/** Removes what others have put into the session's frames, and gives the number of scripts. */
export function removeFrameScripts(jailSession: Session): number {
  const scripts = jailSession.getPreloadScripts();
  for (const { id } of scripts) {
    try {
      jailSession.unregisterPreloadScript(id);
    } catch {
      // Whatever is still there is found right away.
    }
  }
  if (jailSession.getPreloadScripts().length > 0) {
    throw new Error('Script jail session has unexpected preload scripts registered');
  }
  return scripts.length;
}

/** Replaces every rule that the session has had. */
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
