/**
 * Each page has one connection to the engine's DevTools protocol, which all share who work on it:
 * attach only through here, never detach, disable only domains that you enabled yourself, and after
 * somebody else's detach attach again and enable your own domains again.
 */
import type { Debugger } from 'electron';

/** Everybody sends these with `Network.enable`, or one would shrink the buffers of another. */
export const CDP_NETWORK_ENABLE_PARAMS = {
  maxTotalBufferSize: 4 * 1024 * 1024,
  maxResourceBufferSize: 256 * 1024,
} as const;

/** Whether the connection stands now. */
export function ensureGuestDebuggerAttached(connection: Debugger): boolean {
  if (connection.isAttached()) return true;
  try {
    connection.attach('1.3');
  } catch {
    // Somebody else may have attached it meanwhile.
  }
  return connection.isAttached();
}
