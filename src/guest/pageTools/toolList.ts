/** Keeps the tools that a page has registered, cleaned and limited in number and size. */
import type { Protocol } from 'devtools-protocol';
import { hasInvisible, withoutInvisible } from '../../util/invisible.ts';
import { isRecord } from '../../util/isRecord.ts';
import { truncateUtf8, utf8Length } from '../../util/utf8.ts';

const MAX_TOOLS = 64;
const MAX_LIST_BYTES = 256 * 1024;
const MAX_SCHEMA_BYTES = 16 * 1024;
const MAX_DESCRIPTION_BYTES = 4_096;
const MAX_NAME_CHARS = 128;
const MAX_DEPTH = 32;

export interface WebMcpToolInfo {
  name: string;
  description: string;
  inputSchema?: Record<string, unknown>;
  /** What the page claims. Nothing is permitted because of it. */
  readOnlyHint?: boolean;
}

type ToolEntry = Pick<Protocol.WebMCP.Tool, 'name' | 'description' | 'inputSchema' | 'annotations'>;

export class ToolList {
  /** Keys are the tools' names. `bytes` is the size of a tool's JSON text. */
  readonly #tools = new Map<string, { info: WebMcpToolInfo; bytes: number }>();

  get all(): WebMcpToolInfo[] {
    return [...this.#tools.values()].map(({ info }) => info);
  }
  has(name: string): boolean {
    return this.#tools.has(name);
  }

  /** Adds a tool, or replaces the one of the same name. Ignored if it is invalid or the list is full. */
  add(entry: ToolEntry): void {
    const info = toToolInfo(entry);
    if (!info) return;
    const replaced = this.#tools.get(info.name);
    if (!replaced && this.#tools.size === MAX_TOOLS) return;
    const bytes = utf8Length(JSON.stringify(info));
    const others = [...this.#tools.values()].filter((tool) => tool !== replaced);
    // Includes the commas and brackets of the list.
    const size = others.reduce((sum, tool) => sum + tool.bytes + 1, bytes + 2);
    if (size <= MAX_LIST_BYTES) this.#tools.set(info.name, { info, bytes });
  }
  remove(name: string): void {
    this.#tools.delete(name);
  }
  clear(): void {
    this.#tools.clear();
  }
}

/** Whether the value is an object that is nested at most `MAX_DEPTH` levels deep. */
export const isShallowRecord = (value: unknown): value is Record<string, unknown> =>
  isRecord(value) && depthOk(value);

const depthOk = (value: unknown, depth = 1): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (depth <= MAX_DEPTH && Object.values(value).every((member) => depthOk(member, depth + 1)));

function toToolInfo({
  name,
  description,
  inputSchema,
  annotations,
}: ToolEntry): WebMcpToolInfo | undefined {
  const isNamed = name.trim() !== '' && name.length <= MAX_NAME_CHARS && !hasInvisible(name);
  if (!isNamed || !isAcceptableSchema(inputSchema)) return undefined;
  const readOnlyHint = annotations?.readOnly;
  return {
    name,
    description: truncateUtf8(cleanText(description), MAX_DESCRIPTION_BYTES),
    ...(inputSchema && { inputSchema: scrubSchema(inputSchema) as Record<string, unknown> }),
    ...(readOnlyHint !== undefined && { readOnlyHint }),
  };
}

const isAcceptableSchema = (schema: unknown): schema is Record<string, unknown> | undefined =>
  schema === undefined ||
  (isShallowRecord(schema) && utf8Length(JSON.stringify(schema)) <= MAX_SCHEMA_BYTES);

function scrubSchema(value: unknown): unknown {
  if (typeof value === 'string') return cleanText(value);
  if (Array.isArray(value)) return value.map(scrubSchema);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).map(([key, member]) => [
    cleanText(key),
    scrubSchema(member),
  ]);
  return Object.fromEntries(members.filter(([key]) => key !== '__proto__'));
}

const cleanText = (text: string): string => withoutInvisible(text.replace(/[\r\n\t]/g, ' '));
