import type { Protocol } from 'devtools-protocol';
import type { Debugger } from 'electron';
import { within } from '../../util/within.ts';
import { sanitizeUntrustedNetworkText } from './untrustedText.ts';

const GET_RESPONSE_BODY_TIMEOUT_MS = 750;
const MAX_RESPONSE_BODY_PREVIEW_CHARS = 2_048;
/** Characters of a base64 body that are decoded for its preview. */
const MAX_BASE64_CHARS = 12_288;
/** Characters of a text body that are searched for binary data. */
const MAX_EXAMINED_CHARS = 8_192;

/** The beginning of a response's body, without secrets. Undefined if it isn't text, or the engine is too slow. */
export async function fetchBodyPreview(
  connection: Debugger,
  requestId: string,
): Promise<string | undefined> {
  const response = await readBody(connection, requestId);
  if (!response) return undefined;
  const text = response.base64Encoded
    ? Buffer.from(response.body.slice(0, MAX_BASE64_CHARS), 'base64').toString()
    : response.body.slice(0, MAX_EXAMINED_CHARS);
  if (text.includes('\0')) return undefined;
  const examined = response.base64Encoded
    ? text
    : text.slice(0, 2 * MAX_RESPONSE_BODY_PREVIEW_CHARS);
  return sanitizeUntrustedNetworkText(examined, MAX_RESPONSE_BODY_PREVIEW_CHARS, true) || undefined;
}

async function readBody(
  connection: Debugger,
  requestId: string,
): Promise<Protocol.Network.GetResponseBodyResponse | undefined> {
  try {
    const body = connection.sendCommand('Network.getResponseBody', { requestId });
    return await within(GET_RESPONSE_BODY_TIMEOUT_MS, body);
  } catch {
    // The engine no longer has the body, or the page is gone.
    return undefined;
  }
}
