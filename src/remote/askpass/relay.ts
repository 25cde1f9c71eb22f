import { randomBytes, timingSafeEqual } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { rm } from 'node:fs/promises';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { makePrivateDir } from '../privateDir.ts';
import { installAskpass } from './install.ts';
import { answerText, promptKind, type SshPrompt, type SshPromptAnswer } from './prompts.ts';

const MAX_REQUEST_BYTES = 8192;
const MAX_PROMPT_CHARS = 2000;
/** What macOS holds, which ends a path with a NUL. */
const MAX_SOCKET_PATH_BYTES = 103;
/** A helper sends its question at once. */
const REQUEST_TIMEOUT_MS = 10_000;

export interface AskpassOptions {
  /** The executable that runs scripts, see `shellNodeBinary`. */
  nodeBinary: string;
  ask: (prompt: SshPrompt) => Promise<SshPromptAnswer>;
}

interface RelayEvents {
  /** True as a question opens, false as it closes. */
  prompt: [open: boolean];
  /** ssh will get no answer: true when the user wanted it so. Comes before ssh hears of it. */
  cancel: [byUser: boolean];
}

interface RelayPlace {
  /** What ssh runs for each question. */
  wrapper: string;
  directory: string;
}

const socketIn = (directory: string) => join(directory, 's');

/** Brings the questions of one ssh, and of those that it starts, to the user, one at a time. */
export class AskpassRelay extends EventEmitter<RelayEvents> {
  readonly #wrapper: string;
  readonly #directory: string;
  readonly #ask: AskpassOptions['ask'];
  readonly #token = randomBytes(32).toString('hex');
  readonly #server = createServer((socket) => this.#accept(socket));
  readonly #open = new Set<Socket>();
  /** The last secret that each ssh asked for, by its process id. */
  readonly #lastSecrets = new Map<number | undefined, string>();
  #queue = Promise.resolve();
  #disposing?: Promise<void>;

  private constructor({ wrapper, directory }: RelayPlace, ask: AskpassOptions['ask']) {
    super();
    this.#wrapper = wrapper;
    this.#directory = directory;
    this.#ask = ask;
  }

  static async start(
    { nodeBinary, ask }: AskpassOptions,
    userDataDir: string,
  ): Promise<AskpassRelay> {
    const wrapper = await installAskpass(userDataDir, nodeBinary);
    const directory = await makePrivateDir(userDataDir, "answer ssh's prompts", (path) =>
      Buffer.byteLength(socketIn(path)) > MAX_SOCKET_PATH_BYTES
        ? `too long a path for a socket (over ${MAX_SOCKET_PATH_BYTES} bytes)`
        : undefined,
    );
    const relay = new AskpassRelay({ wrapper, directory }, ask);
    try {
      await once(relay.#server.listen(relay.socketPath), 'listening');
    } catch (error) {
      await relay.dispose();
      throw error;
    }
    // Out of descriptors: only that one question stays without an answer.
    relay.#server.on('error', () => {});
    return relay;
  }

  get socketPath(): string {
    return socketIn(this.#directory);
  }

  /** The environment in which ssh asks through this relay. */
  env(base: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
    const env: NodeJS.ProcessEnv = {
      ...base,
      SSH_ASKPASS: this.#wrapper,
      SSH_ASKPASS_REQUIRE: 'force',
      VELMORA_SSH_ASKPASS_SOCKET: this.socketPath,
      VELMORA_SSH_ASKPASS_TOKEN: this.#token,
    };
    // ssh sets it for some questions only, and an inherited one would misname the rest.
    delete env.SSH_ASKPASS_PROMPT;
    // Before 8.4 ssh asked only where it saw a display.
    if (process.platform === 'linux') env.DISPLAY ??= '.';
    return env;
  }

  dispose(): Promise<void> {
    this.#disposing ??= this.#dispose();
    return this.#disposing;
  }

  async #dispose(): Promise<void> {
    for (const socket of this.#open) socket.destroy();
    await new Promise((resolve) => this.#server.close(resolve));
    await rm(this.#directory, { recursive: true, force: true }).catch(() => {});
  }

  #accept(socket: Socket): void {
    // A helper that died resets its connection.
    socket.on('error', () => {});
    if (this.#disposing) return void socket.destroy();
    this.#open.add(socket);
    socket.on('close', () => this.#open.delete(socket));
    socket.setTimeout(REQUEST_TIMEOUT_MS, () => socket.destroy());
    let received = Buffer.alloc(0);
    const read = (chunk: Buffer) => {
      received = Buffer.concat([received, chunk]);
      const end = received.indexOf('\n');
      const length = end < 0 ? received.length : end;
      if (length > MAX_REQUEST_BYTES) return void socket.destroy();
      if (end < 0) return;
      socket.off('data', read);
      // Reading on, into nothing, is what shows that the helper has gone.
      socket.resume();
      socket.setTimeout(0);
      this.#receive(socket, received.subarray(0, end).toString());
    };
    socket.on('data', read);
  }

  #receive(socket: Socket, line: string): void {
    const { token, message, kind: hint, ppid } = parseRequest(line);
    if (!this.#isToken(token)) return void socket.destroy();
    const text = asText(message);
    const kind = promptKind(asText(hint), text);
    const prompt = {
      kind,
      message: sanitizeRemoteText(text, MAX_PROMPT_CHARS, { keepNewlines: true }),
    };
    const asker = typeof ppid === 'number' ? ppid : undefined;
    this.#queue = this.#queue
      .then(() => this.#prompt(socket, prompt, asker))
      .catch(() => void socket.destroy());
  }

  #isToken(token: unknown): boolean {
    const [given, own] = [Buffer.from(asText(token)), Buffer.from(this.#token)];
    return given.length === own.length && timingSafeEqual(given, own);
  }

  async #prompt(
    socket: Socket,
    { kind, message }: Pick<SshPrompt, 'kind' | 'message'>,
    asker: number | undefined,
  ): Promise<void> {
    if (this.#disposing || socket.destroyed) return;
    const isSecret = kind === 'secret';
    const retry = isSecret && this.#lastSecrets.get(asker) === message;
    if (isSecret) this.#lastSecrets.set(asker, message);

    const closing = new AbortController();
    const abort = () => closing.abort();
    socket.once('close', abort);
    this.emit('prompt', true);
    const { signal } = closing;
    // A question that couldn't be shown was not declined.
    const answer = await this.#ask({ kind, message, retry, signal }).catch(() => undefined);
    socket.off('close', abort);
    this.emit('prompt', false);
    if (signal.aborted) return;

    const text = answerText(kind, answer);
    if (text !== undefined) return reply(socket, { answer: text });
    // First: whoever listens stops ssh before it goes on with an empty password.
    this.emit('cancel', answer?.kind === 'cancel');
    reply(socket, { cancel: true });
  }
}

function reply(socket: Socket, answer: { answer: string } | { cancel: true }): void {
  socket.end(`${JSON.stringify(answer)}\n`);
}

const asText = (value: unknown) => (typeof value === 'string' ? value : '');

function parseRequest(line: string): Record<string, unknown> {
  try {
    return JSON.parse(line) ?? {};
  } catch {
    return {};
  }
}
