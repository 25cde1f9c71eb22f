/**
 * Each page has one DevTools protocol session, which all modules that work on the page share: attach only
 * through here, never detach, disable only domains that your module has enabled, and after a detach attach
 * again and enable those domains again.
 */
import type { Debugger } from 'electron';

/** Parameters of every `Network.enable`. Others would shrink the buffers that another module relies on. */
export const CDP_NETWORK_ENABLE_PARAMS = {
  maxTotalBufferSize: 4 * 1024 * 1024,
  maxResourceBufferSize: 256 * 1024,
} as const;

/** Attaches the debugger unless it is attached. False if that fails. */
export function ensureGuestDebuggerAttached(connection: Debugger): boolean {
  if (connection.isAttached()) return true;
  try {
    connection.attach('1.3');
  } catch {
    // Another module may have attached it meanwhile.
  }
  return connection.isAttached();
}
