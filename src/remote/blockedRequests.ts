import { sanitizeRemoteText } from './errors/sanitizeRemoteText.ts';

/** Logs a request of a host's page that was blocked: the first 20, and then every hundredth. */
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
