import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';

/** Reads what a host's language server answers. It is not trusted: anything may come. */

const UI_BOOTSTRAP_TOKEN = /^[\w-]{16,256}$/;

/** The whole body, unless it turns out to be too big. */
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

/** The one-time token with which a page signs in. */
export function bootstrapTokenOf(text: string): string | undefined {
  const body = parseJson(text);
  const token = isRecord(body) ? body.bootstrapToken : undefined;
  return typeof token === 'string' && UI_BOOTSTRAP_TOKEN.test(token) ? token : undefined;
}

/** Empty maps and lists are left out of an answer. Nothing when it is none. */
export function countTrajectories(body: unknown): number | undefined {
  if (!isRecord(body)) return undefined;
  // Null is no empty map: what the server can't tell may be at work.
  const { trajectory_summaries = {}, trajectorySummaries: summaries = trajectory_summaries } = body;
  return isRecord(summaries) ? Object.keys(summaries).length : undefined;
}

export function countTerminals(body: unknown): number | undefined {
  if (!isRecord(body)) return undefined;
  const { terminals = [] } = body;
  return Array.isArray(terminals) ? terminals.length : undefined;
}
