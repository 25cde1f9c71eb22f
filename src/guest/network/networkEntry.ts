import type { NetworkHeaders } from './networkHeaders.ts';

/** One request as the Hub page sees it. All texts are cleaned. */
export interface GuestNetworkEntry {
  /** Rises over all guests together; taken anew when the request has ended. */
  seq: number;
  url: string;
  method: string;
  resourceType: string;
  /** 0 until there is a response. */
  status: number;
  statusText: string;
  ok: boolean;
  /** Both are empty unless the page could read them itself. */
  requestHeaders: NetworkHeaders;
  responseHeaders: NetworkHeaders;
  documentOrigin?: string;
  finished: boolean;
  errorText?: string;
  responseBodyPreview?: string;
}

/** Whoever has a copy doesn't see the log go on. */
export const cloneEntry = (entry: GuestNetworkEntry): GuestNetworkEntry => ({
  ...entry,
  requestHeaders: { ...entry.requestHeaders },
  responseHeaders: { ...entry.responseHeaders },
});
