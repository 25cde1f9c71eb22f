import type { Items, StorageManager } from '../store/storageManager.ts';
import {
  CUA_MACOS_FLAG,
  RC_BROWSER_STREAM_FLAG,
  WCV_THREE_LAYER_STACK_FLAG,
  WINDOW_ORIGIN,
} from '../util/product.ts';
import { postToLanguageServer, readBody } from './loopbackCall.ts';

const KESTROW_POLL_TIMEOUT_MS = 15_000;
const KESTROW_POLL_INTERVAL_MS = 60_000;
/** Just above the 3 s after which the server itself asks for flags again. */
const KESTROW_EMPTY_RETRY_DELAY_MS = 3500;
const GET_KESTROW_FLAGS_PATH = '/ryx.language_server_pb.LanguageServerService/GetKestrowFlags';
const MAX_RESPONSE_BYTES = 1_048_576;

/** The flags kept in the main store, where their gates read them without a server. */
const SYNCED_FLAGS: readonly { flag: string; isWrittenWhileOff: boolean }[] = [
  { flag: WCV_THREE_LAYER_STACK_FLAG, isWrittenWhileOff: true },
  { flag: RC_BROWSER_STREAM_FLAG, isWrittenWhileOff: false },
  { flag: CUA_MACOS_FLAG, isWrittenWhileOff: false },
];

/** The server's flag snapshot as it came, or undefined after any failure. Never rejects. */
export async function fetchKestrowFlags(
  port: number,
  csrfToken: string,
  signal: AbortSignal,
): Promise<unknown> {
  try {
    const response = await postToLanguageServer(
      new URL(GET_KESTROW_FLAGS_PATH, `${WINDOW_ORIGIN}:${port}`),
      {
        csrfToken,
        headers: { 'Connect-Protocol-Version': '1' },
        signal: AbortSignal.any([signal, AbortSignal.timeout(KESTROW_POLL_TIMEOUT_MS)]),
      },
    );
    if (response.statusCode !== 200) {
      response.destroy();
      return undefined;
    }
    return JSON.parse((await readBody(response, MAX_RESPONSE_BYTES)) ?? '');
  } catch {
    return undefined;
  }
}

type FlagEntry = { keyString?: unknown; disabled?: unknown } | null;

/** The snapshot's flags; undefined when there are none, which tells nothing about any flag. */
function flagEntries(body: unknown): FlagEntry[] | undefined {
  type Snapshot = { experimentConfig?: { experiments?: unknown } } | null | undefined;
  const experiments = (body as Snapshot)?.experimentConfig?.experiments;
  return Array.isArray(experiments) && experiments.length > 0 ? experiments : undefined;
}

export function parseKestrowBoolFlag(body: unknown, flagKey: string): boolean | undefined {
  return flagEntries(body)?.some(
    (entry) =>
      entry?.keyString === flagKey && (entry.disabled === undefined || entry.disabled === false),
  );
}

/** What has to change in the store for it to hold the snapshot's flags. */
function flagChanges(body: unknown, items: Items): Items {
  const changes: Items = {};
  for (const { flag, isWrittenWhileOff } of SYNCED_FLAGS) {
    const value = String(parseKestrowBoolFlag(body, flag));
    const isNeeded = value === 'true' || isWrittenWhileOff || items[flag] !== undefined;
    if (isNeeded && items[flag] !== value) changes[flag] = value;
  }
  return changes;
}

export interface FlagSyncOptions {
  csrfToken: string;
  storageManager: Pick<StorageManager, 'getItems' | 'updateItems'>;
  fetchFlags?: typeof fetchKestrowFlags;
}

/** Mirrors the flags of the server on one port, until `end`. */
class PortPolls {
  readonly #port: number;
  readonly #options: FlagSyncOptions;
  readonly #ended = new AbortController();
  readonly #interval: NodeJS.Timeout;
  #followUp?: NodeJS.Timeout;
  #poll?: Promise<void>;
  #trailingPoll?: Promise<void>;

  constructor(port: number, options: FlagSyncOptions) {
    this.#port = port;
    this.#options = options;
    this.#interval = setInterval(() => this.#launch(false), KESTROW_POLL_INTERVAL_MS).unref();
    this.#launch(false);
  }

  end(): void {
    this.#ended.abort();
    clearInterval(this.#interval);
    this.#cancelFollowUp();
  }

  /** Polls once more after a running poll: that one may have begun before the caller's reason. */
  refresh(): Promise<void> {
    if (!this.#poll) return this.#launch(true);
    this.#trailingPoll ??= this.#poll.then(() => {
      this.#trailingPoll = undefined;
      return this.#launch(true);
    });
    return this.#trailingPoll;
  }

  #launch(followsUp: boolean): Promise<void> {
    if (this.#ended.signal.aborted) return Promise.resolve();
    if (this.#poll) return this.#poll;
    if (followsUp) this.#cancelFollowUp();
    this.#poll = this.#run(followsUp)
      // The stored flags stay as they are until a later poll can write them.
      .catch(() => {})
      .finally(() => {
        this.#poll = undefined;
      });
    return this.#poll;
  }

  async #run(followsUp: boolean): Promise<void> {
    const { csrfToken, storageManager, fetchFlags = fetchKestrowFlags } = this.#options;
    const { signal } = this.#ended;
    const body = await fetchFlags(this.#port, csrfToken, signal);
    if (signal.aborted) return;
    if (!flagEntries(body)) {
      if (followsUp) this.#followUp ??= this.#launchLater();
      return;
    }
    this.#cancelFollowUp();
    const changes = flagChanges(body, await storageManager.getItems());
    if (signal.aborted || Object.keys(changes).length === 0) return;
    await storageManager.updateItems(changes);
  }

  #launchLater(): NodeJS.Timeout {
    return setTimeout(() => {
      this.#followUp = undefined;
      this.#launch(false);
    }, KESTROW_EMPTY_RETRY_DELAY_MS).unref();
  }

  #cancelFollowUp(): void {
    clearTimeout(this.#followUp);
    this.#followUp = undefined;
  }
}

/** Keeps the main store's flags as the language server has them. */
export class KestrowFlagSync {
  readonly #options: FlagSyncOptions;
  #polls?: PortPolls;
  #isDisposed = false;

  constructor(options: FlagSyncOptions) {
    this.#options = options;
  }

  /** Polls now, and once more soon when the server has no flags yet. Never rejects. */
  async refresh(): Promise<void> {
    await this.#polls?.refresh();
  }

  /** The server now listens on this port; 0: it has exited. */
  onPortChanged(port: number): void {
    if (this.#isDisposed) return;
    this.#polls?.end();
    this.#polls = port ? new PortPolls(port, this.#options) : undefined;
  }

  dispose(): void {
    this.onPortChanged(0);
    this.#isDisposed = true;
  }
}

export function startKestrowFlagSync(options: FlagSyncOptions & { port: number }): KestrowFlagSync {
  const sync = new KestrowFlagSync(options);
  sync.onPortChanged(options.port);
  return sync;
}
