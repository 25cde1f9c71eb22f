import type { PausedRequest } from '../engine/interceptor.ts';
import { addressInApplication } from '../engine/schemeAddresses.ts';
import { WebFrameMain } from '../page/frames.ts';
import type { RequestDetails } from './webRequest.ts';

/**
 * Reads a frame's state directly, as its getters throw once its page has crashed. The frame may still load its next
 * document.
 */
const { stateOf } = WebFrameMain;

const TYPES: Record<string, RequestDetails['resourceType']> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
  TextTrack: 'media',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
  Ping: 'ping',
  CSPViolationReport: 'cspReport',
};
/** The details of a request that Electron passes to the hooks of `webRequest`. */
export function describe({ event, page }: PausedRequest): RequestDetails {
  const { request, requestId, frameId, resourceType } = event;
  const { url, urlFragment = '', method, headers } = request;
  const frame = page?.frames.get(frameId);
  const isDocument = resourceType === 'Document';
  const documentType = frame === page?.frames.main ? 'mainFrame' : 'subFrame';
  // A page's last requests may come after its end.
  const contents = page?.contents.isDestroyed() ? undefined : page?.contents;
  return {
    id: Number(/\d+/.exec(requestId)?.[0]),
    url: addressInApplication(url + urlFragment),
    method,
    webContentsId: contents?.id,
    webContents: contents,
    frame: (frame as unknown as Electron.WebFrameMain) ?? null,
    resourceType: isDocument ? documentType : (TYPES[resourceType] ?? 'other'),
    referrer: addressInApplication(headers.Referer ?? ''),
    timestamp: Date.now(),
  };
}

/** The last two labels of the host. So different sites below a suffix like "co.uk" count as one. */
const siteOf = (url: string) => URL.parse(url)?.hostname.split('.').slice(-2).join('.');

export function isOfThirdParty({ frame, url }: RequestDetails): boolean {
  const main = frame && stateOf(frame as unknown as WebFrameMain).tree.main;
  return siteOf(main ? stateOf(main).url : url) !== siteOf(url);
}

/**
 * The last address that each frame has requested, as a document's first requests come before the event of its
 * navigation.
 */
const destinations = new WeakMap<object, string>();

/** Whether a request belongs to a frame of another host than the page's own. */
export function isOfOtherHost({ event, page }: PausedRequest): boolean {
  let frame: WebFrameMain | null | undefined = page?.frames.get(event.frameId);
  if (!page || !frame) return false;
  if (event.resourceType === 'Document') destinations.set(frame, event.request.url);
  const { main } = page.frames;
  const own = URL.parse(stateOf(main).url)?.host;
  const isElsewhere = (url = '') => (URL.parse(url)?.host || own) !== own;
  for (; frame && frame !== main; frame = stateOf(frame).parent) {
    if (isElsewhere(stateOf(frame).url) || isElsewhere(destinations.get(frame))) return true;
  }
  return false;
}
