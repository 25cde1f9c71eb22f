/** Checks of a viewer's WebRTC offer, and of the answer to it. */
import type { BrowserViewerIceServer } from '../../actuator/proto/gen/browser_viewer_pb.js';
import type { IceServer } from '../capture/captureMessages.ts';
import { MAX_SDP_BYTES, MAX_URL_BYTES } from './wireLimits.ts';
import { isControlFree, isNulFree, isToken } from './wireText.ts';

const MAX_ICE_SERVERS = 16;
const MAX_ICE_SERVER_URLS = 8;
const MAX_ICE_CREDENTIAL_BYTES = 512;

const FINGERPRINT = /^a=fingerprint:sha-256 ((?:[\da-f]{2}:){31}[\da-f]{2})$/i;

/** Checks an SDP, whose lines end in LF or CR LF. An answer may lack candidates, which are filtered. */
export function validateBrowserViewerSdp(sdp: unknown, needsCandidate = true): boolean {
  if (!isNulFree(sdp, MAX_SDP_BYTES)) return false;
  const lines = sdp.split(/\r?\n/);
  if (!isControlFree(lines.join(''), MAX_SDP_BYTES)) return false;
  const digests = lines
    .filter((line) => /a=fingerprint/i.test(line))
    .map((line) => line.startsWith('a=fingerprint:') && FINGERPRINT.exec(line)?.[1]?.toLowerCase());
  const [digest] = digests;
  return (
    lines[0] === 'v=0' &&
    Boolean(digest) &&
    digests.every((each) => each === digest) &&
    (!needsCandidate || lines.some((line) => /^a=candidate:./.test(line)))
  );
}

/** A copy of the list; undefined if an entry is invalid. */
export function validateBrowserViewerIceServers(
  servers: readonly BrowserViewerIceServer[],
): IceServer[] | undefined {
  const isValid = ({ urls, username, credential }: BrowserViewerIceServer) =>
    urls.length > 0 &&
    urls.length <= MAX_ICE_SERVER_URLS &&
    urls.every((url) => isToken(url, MAX_URL_BYTES) && /^(stun|turn)s?:./i.test(url)) &&
    isControlFree(username, MAX_ICE_CREDENTIAL_BYTES) &&
    isControlFree(credential, MAX_ICE_CREDENTIAL_BYTES);
  if (servers.length > MAX_ICE_SERVERS || !servers.every(isValid)) return undefined;
  return servers.map(({ urls, username, credential }) => {
    // STUN servers take no credentials, and the engine refuses such an entry.
    const isRelay = urls.some((url) => /^turn/i.test(url));
    return {
      urls,
      ...(isRelay && username && { username }),
      ...(isRelay && credential && { credential }),
    };
  });
}
