import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';

/** Reads the answers of a host's language server, which isn't trusted: they may hold anything. */

const UI_BOOTSTRAP_TOKEN = /^[\w-]{16,256}$/;

/** Reads a whole body as text. Rejects if the body is longer than that. */
export async function readTextCapped(response: Response, maxBytes: number): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop cancels the rest.
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > maxBytes) throw new Error(`the answer is over ${maxBytes} bytes`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString();
}

export function discardBody(response: Response): void {
  response.body?.cancel().catch(() => {});
}

/** The one-time token in the answer to `/auth/mint`, with which a page signs in. */
export function bootstrapTokenOf(text: string): string | undefined {
  const body = parseJson(text);
  const token = isRecord(body) ? body.bootstrapToken : undefined;
  return typeof token === 'string' && UI_BOOTSTRAP_TOKEN.test(token) ? token : undefined;
}

/** The number of conversations, undefined if the answer is invalid. The server leaves out empty maps and lists. */
export function countTrajectories(body: unknown): number | undefined {
  if (!isRecord(body)) return undefined;
  // Null isn't an empty map: the server may have conversations that it can't list.
  const { trajectory_summaries = {}, trajectorySummaries: summaries = trajectory_summaries } = body;
  return isRecord(summaries) ? Object.keys(summaries).length : undefined;
}

/** The number of open terminals, undefined if the answer is invalid. */
export function countTerminals(body: unknown): number | undefined {
  if (!isRecord(body)) return undefined;
  const { terminals = [] } = body;
  return Array.isArray(terminals) ? terminals.length : undefined;
}
