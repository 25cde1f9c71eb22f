import { errorMessage, RemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { isRemoteOpenableUrl } from '../localNetwork.ts';
import { CallbackPort, type CallbackPortOptions } from './callbackPort.ts';
import {
  classifyLoopbackSignInUrl,
  classifyOpenUrl,
  isSignInOrigin,
  type LoopbackSignIn,
  redirectsToLocalNetwork,
  SIGN_IN_CALLBACK_PATH,
  withConsentPrompt,
  withState,
} from './hostSignInUrls.ts';
import type { SignInTarget } from './signInCallback.ts';

const SIGN_IN_REOPEN_MS = 30_000;
const SIGN_IN_RATE_WINDOW_MS = 60_000;
const MAX_SIGN_INS_PER_MINUTE = 5;
const REPORT_AGAIN_MS = 10 * 60_000;

/** Ports of the sign-ins that the user is asked about, on whichever connection. */
const portsAsking = new Set<number>();

/** What a host has had opened and reported lately. It can't have that forgotten by a reconnect. */
interface HostMemory {
  opened: { href: string; at: number; by: SignInRelay }[];
  reported: Partial<Record<'mismatch' | 'local redirect', number>>;
}

/** By destination. */
const memories = new Map<string, HostMemory>();

function memoryOf(destination: string): HostMemory {
  const known = memories.get(destination) ?? { opened: [], reported: {} };
  memories.set(destination, known);
  return known;
}

/** Asks the user; the signal ends a question that has become pointless. */
type Question = (about: string, signal: AbortSignal) => Promise<boolean>;

export interface SignInRelayOptions extends CallbackPortOptions {
  /** The host, whatever it is called. */
  destination: string;
  /** A sign-in that the user should know has failed. */
  onError: (error: RemoteError) => void;
  openExternal: (url: string) => Promise<unknown>;
  /** Given the identity provider of an organization. */
  confirmOrganizationSignIn: Question;
  /** Given the origin of the sign-in page. Without it no window's sign-in is relayed. */
  confirmLoopbackSignIn?: Question;
}

/**
 * Opens in the system browser what a host asks for, and leads its sign-ins back to it. A sign-in
 * ends with a request to a port of this computer; only that request is passed on to the host.
 */
export class SignInRelay {
  readonly #options: SignInRelayOptions;
  readonly #port: CallbackPort;
  readonly #memory: HostMemory;
  #isAsking = false;

  constructor(options: SignInRelayOptions) {
    this.#options = options;
    this.#port = new CallbackPort(options);
    this.#memory = memoryOf(options.destination);
  }

  /** Settles once no listener is about to start. */
  get settled(): Promise<unknown> {
    return this.#port.settled;
  }

  /** Gives up the sign-in that is under way. */
  close(): Promise<void> {
    return this.#port.close();
  }

  /** For links, new windows and the like in the host's window. */
  async openFromWindow(address: string): Promise<void> {
    const { confirmLoopbackSignIn, label } = this.#options;
    const url = this.#parseOpenable(address);
    if (!url) return;
    if (classifyOpenUrl(url)) return this.handleOpenUrl(address);
    const signIn = confirmLoopbackSignIn && classifyLoopbackSignInUrl(url);
    if (signIn) return this.#relayWindowSignIn(url, signIn, confirmLoopbackSignIn);
    if (!redirectsToLocalNetwork(url)) return this.#openExternal(url);
    const origin = originOf(url);
    this.#log(`Not opening ${origin}: its sign-in would end on this computer, not on ${label}.`);
    this.#report(
      'local redirect',
      `${label} asked to open a sign-in at ${origin} that can't finish on that host, so it was not opened.`,
    );
  }

  /** For what the host's language server wants opened, which can only be a sign-in of its own. */
  async handleOpenUrl(address: string): Promise<void> {
    const { confirmOrganizationSignIn, label } = this.#options;
    const url = this.#isClosed ? undefined : this.#parseOpenable(address);
    if (!url) return;
    const signIn = classifyOpenUrl(url);
    if (!signIn) {
      this.#log(`Not opening ${originOf(url)}: it is not a sign-in URL.`);
      if (!isSignInOrigin(url)) return;
      return this.#report(
        'mismatch',
        `The sign-in request of the Quorvane server on ${label} doesn't match what this app expects, so it was not opened. Update Quorvane, or restart the server on that host.`,
      );
    }
    const { callbackPort: port, provider, state: hostState } = signIn;
    if (this.#isHandledElsewhere(port) || !this.#allow(url)) return;
    if (provider) {
      const description = `the organization sign-in for ${provider}`;
      if (!(await this.#ask(port, description, confirmOrganizationSignIn, provider))) return;
    }
    // Whatever its redirect says: the browser may look at either address.
    const listenHosts = ['127.0.0.1', '::1'];
    await this.#listenThenOpen(url, { port, path: SIGN_IN_CALLBACK_PATH, hostState, listenHosts });
  }

  async #relayWindowSignIn(url: URL, signIn: LoopbackSignIn, question: Question): Promise<void> {
    const { callbackPort: port, callbackPath: path, state: hostState, origin } = signIn;
    if (this.#isClosed || this.#isHandledElsewhere(port) || !this.#allow(url)) return;
    if (!(await this.#ask(port, `the sign-in at ${origin}`, question, origin))) return;
    const { listenHosts } = signIn;
    const target = { port, path, hostState, listenHosts, issuer: origin };
    await this.#listenThenOpen(withConsentPrompt(url), target);
  }

  /** In this order, so that no other program on this computer can get the code. */
  async #listenThenOpen(url: URL, target: SignInTarget): Promise<void> {
    const { label, onError } = this.#options;
    // Both may have changed while the user was asked.
    if (this.#isClosed || this.#isHandledElsewhere(target.port)) return;
    let state: string;
    try {
      state = await this.#port.serve(target);
    } catch (error) {
      if (this.#isClosed) return;
      const message = `Local port ${target.port} is in use, so the sign-in callback can't reach ${label}. Close the program using it and sign in again. (${errorMessage(error)})`;
      this.#log(message);
      return onError(new RemoteError('UNKNOWN', message));
    }
    if (!this.#isClosed) await this.#openExternal(withState(url, state));
  }

  /** Whether the user agrees, in time. Only a yes is a yes. */
  async #ask(
    port: number,
    description: string,
    question: Question,
    about: string,
  ): Promise<boolean> {
    if (portsAsking.has(port)) {
      this.#log(
        `Not asking again about the sign-in on callback port ${port}: an answer is pending.`,
      );
      return false;
    }
    if (this.#isAsking) {
      this.#log(`Not opening ${description}: another one is waiting for an answer.`);
      return false;
    }
    portsAsking.add(port);
    this.#isAsking = true;
    try {
      const answer = await question(about, this.#options.closing);
      return answer === true && !this.#isClosed;
    } catch (error) {
      this.#log(`Could not ask about ${description}: ${errorMessage(error)}`);
      return false;
    } finally {
      portsAsking.delete(port);
      this.#isAsking = false;
    }
  }

  /** Keeps a host from flooding the user. Counts before any question, and declined ones too. */
  #allow({ href }: URL): boolean {
    const now = performance.now();
    const opened = this.#memory.opened.filter(({ at }) => now - at < SIGN_IN_RATE_WINDOW_MS);
    this.#memory.opened = opened;
    const isOpen = (each: (typeof opened)[number]) =>
      each.href === href && each.by === this && now - each.at < SIGN_IN_REOPEN_MS;
    if (opened.some(isOpen)) {
      this.#log('Not opening the same sign-in URL again so soon.');
      return false;
    }
    if (opened.length >= MAX_SIGN_INS_PER_MINUTE) {
      this.#log(`Not opening more than ${MAX_SIGN_INS_PER_MINUTE} sign-in URLs a minute.`);
      return false;
    }
    opened.push({ href, at: now, by: this });
    return true;
  }

  get #isClosed(): boolean {
    return this.#options.closing.aborted;
  }

  #isHandledElsewhere(port: number): boolean {
    const isHandled = this.#port.isOwnedByOther(port);
    if (isHandled) this.#log(`Sign-in callback port ${port} is handled by another connection.`);
    return isHandled;
  }

  #parseOpenable(address: string): URL | undefined {
    const url = URL.parse(address) ?? undefined;
    if (!url || isRemoteOpenableUrl(address)) return url;
    const rule = 'only web addresses outside the local network can be opened';
    this.#log(`Not opening ${originOf(url)}: ${rule}.`);
    return undefined;
  }

  async #openExternal({ href }: URL): Promise<void> {
    try {
      await this.#options.openExternal(href);
    } catch (error) {
      this.#log(`Could not open the browser: ${errorMessage(error)}`);
    }
  }

  /** Now and then: a host could go on for ever. */
  #report(what: keyof HostMemory['reported'], message: string): void {
    const { reported } = this.#memory;
    const now = performance.now();
    if (now - (reported[what] ?? -Infinity) < REPORT_AGAIN_MS) return;
    reported[what] = now;
    this.#options.onError(new RemoteError('UNKNOWN', message));
  }

  #log(line: string): void {
    this.#options.log(line);
  }
}

const originOf = ({ origin }: URL) => sanitizeRemoteText(origin, 200);
