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
/** Bytes in the path of a Unix socket that macOS accepts. Linux accepts 107. */
const MAX_SOCKET_PATH_BYTES = 103;
/** Timeout for the prompt that a helper sends once it has connected. */
const REQUEST_TIMEOUT_MS = 10_000;

export interface AskpassOptions {
  /** An executable that runs Node scripts, see `shellNodeBinary`. */
  nodeBinary: string;
  ask: (prompt: SshPrompt) => Promise<SshPromptAnswer>;
}

interface RelayEvents {
  /** True when a prompt opens, false when it closes. */
  prompt: [open: boolean];
  /** ssh will get no answer: true if the user cancelled the prompt. Emitted before ssh is told. */
  cancel: [byUser: boolean];
}

interface RelayPlace {
  /** Path of the program that ssh runs for each prompt. */
  wrapper: string;
  /** The private folder of the relay's socket. */
  directory: string;
}

const socketIn = (directory: string) => join(directory, 's');

/** Shows the prompts of one ssh, and of the ssh processes that it starts for jump hosts, to the user one by one. */
export class AskpassRelay extends EventEmitter<RelayEvents> {
  readonly #wrapper: string;
  readonly #directory: string;
  readonly #ask: AskpassOptions['ask'];
  readonly #token = randomBytes(32).toString('hex');
  readonly #server = createServer((socket) => this.#accept(socket));
  readonly #open = new Set<Socket>();
  /** The last prompt for a secret, by the process id of the ssh that asked. */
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
    // Emitted when the process is out of file descriptors. Only the new prompt is lost then.
    relay.#server.on('error', () => {});
    return relay;
  }

  get socketPath(): string {
    return socketIn(this.#directory);
  }

  /** The environment that makes ssh prompt through this relay. */
  env(base: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
    const env: NodeJS.ProcessEnv = {
      ...base,
      SSH_ASKPASS: this.#wrapper,
      SSH_ASKPASS_REQUIRE: 'force',
      VELMORA_SSH_ASKPASS_SOCKET: this.socketPath,
      VELMORA_SSH_ASKPASS_TOKEN: this.#token,
    };
    // ssh sets this variable only for some prompts, so an inherited value would be wrong for the others.
    delete env.SSH_ASKPASS_PROMPT;
    // ssh before 8.4 uses an askpass program only if there is a display.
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
    // A helper that is killed resets its connection.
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
      // Only a socket that is read tells when the helper has exited.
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
    // A prompt that couldn't be shown doesn't count as cancelled by the user.
    const answer = await this.#ask({ kind, message, retry, signal }).catch(() => undefined);
    socket.off('close', abort);
    this.emit('prompt', false);
    if (signal.aborted) return;

    const text = answerText(kind, answer);
    if (text !== undefined) return reply(socket, { answer: text });
    // Emitted first, so that the listener kills ssh before it goes on with an empty password.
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
