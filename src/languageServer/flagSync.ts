import type { Items, StorageManager } from '../store/storageManager.ts';
import {
  CUA_MACOS_FLAG,
  type ExperimentFlag,
  RC_BROWSER_STREAM_FLAG,
  WCV_THREE_LAYER_STACK_FLAG,
  WINDOW_ORIGIN,
} from '../util/product.ts';
import { postToLanguageServer, readBody } from './loopbackCall.ts';

const KESTROW_POLL_TIMEOUT_MS = 15_000;
const KESTROW_POLL_INTERVAL_MS = 60_000;
/** Just longer than the 3 s after which the server itself retries to get flags. */
const KESTROW_EMPTY_RETRY_DELAY_MS = 3500;
const GET_KESTROW_FLAGS_PATH = '/ryx.language_server_pb.LanguageServerService/GetKestrowFlags';
const MAX_RESPONSE_BYTES = 1_048_576;

/** The flags that are copied to the main store, where they can be read while no server runs. */
const SYNCED_FLAGS: Record<ExperimentFlag, { isWrittenWhileOff: boolean }> = {
  [WCV_THREE_LAYER_STACK_FLAG]: { isWrittenWhileOff: true },
  [RC_BROWSER_STREAM_FLAG]: { isWrittenWhileOff: false },
  [CUA_MACOS_FLAG]: { isWrittenWhileOff: false },
};

/** Fetches the server's flags. Undefined after any failure. Never rejects. */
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

/** The flags in an answer. Undefined if there are none: the server hasn't got them yet. */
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

/** The changes that bring the store's flags up to date with an answer. */
function flagChanges(body: unknown, items: Items): Items {
  const changes: Items = {};
  for (const [flag, { isWrittenWhileOff }] of Object.entries(SYNCED_FLAGS)) {
    const value = String(parseKestrowBoolFlag(body, flag));
    const isNeeded = value === 'true' || isWrittenWhileOff || items[flag] !== undefined;
    if (isNeeded && items[flag] !== value) changes[flag] = value;
  }
  return changes;
}

interface FlagSyncOptions {
  csrfToken: string;
  storageManager: Pick<StorageManager, 'getItems' | 'updateItems'>;
  fetchFlags?: typeof fetchKestrowFlags;
}

/** Copies the flags of the server on one port, again and again. */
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

  dispose(): void {
    this.#ended.abort();
    clearInterval(this.#interval);
    this.#cancelFollowUp();
  }

  /** Polls now, or once more after a running poll, whose answer may be older than the caller's reason. */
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
      // The stored flags stay as they are until the next poll.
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

/** Keeps the feature flags in the main store equal to those of the language server. */
export class KestrowFlagSync {
  readonly #options: FlagSyncOptions;
  #polls?: PortPolls;
  #isDisposed = false;

  constructor(options: FlagSyncOptions) {
    this.#options = options;
  }

  /** Polls now, and once more in a few seconds if the server has no flags yet. Never rejects. */
  async refresh(): Promise<void> {
    await this.#polls?.refresh();
  }

  /** Follows the server to another port. 0 means that the server has exited. */
  onPortChanged(port: number): void {
    if (this.#isDisposed) return;
    this.#polls?.dispose();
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
