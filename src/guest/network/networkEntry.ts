import type { NetworkHeaders } from './networkHeaders.ts';

/** A logged request, as the Hub page gets it. Secrets are removed from all its texts. */
export interface GuestNetworkEntry {
  /** Number counted over all guests. The entry gets a new one when the request ends. */
  seq: number;
  url: string;
  method: string;
  resourceType: string;
  /** HTTP status, 0 until there is a response. */
  status: number;
  statusText: string;
  ok: boolean;
  /** Headers are kept only if the page could read them itself. */
  requestHeaders: NetworkHeaders;
  responseHeaders: NetworkHeaders;
  documentOrigin?: string;
  finished: boolean;
  errorText?: string;
  responseBodyPreview?: string;
}

/** A copy that later events of the request don't change. */
export const cloneEntry = (entry: GuestNetworkEntry): GuestNetworkEntry => ({
  ...entry,
  requestHeaders: { ...entry.requestHeaders },
  responseHeaders: { ...entry.responseHeaders },
});
