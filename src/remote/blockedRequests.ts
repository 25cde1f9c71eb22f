import { sanitizeRemoteText } from './errors/sanitizeRemoteText.ts';

/** Tells of a request that was kept from leaving a host's window, without filling the log with them. */
export function logBlockedRequest(
  host: { label: string; blockedRequests: number },
  address: string,
): void {
  const count = ++host.blockedRequests;
  if (count > 20 && count % 100 !== 0) return;
  const url = URL.parse(address);
  const where = sanitizeRemoteText(url ? `${url.protocol}//${url.host}` : address, 200);
  console.warn(
    `[SSH] Blocked a request from the ${host.label} window to ${where} (${count} so far).`,
  );
}
