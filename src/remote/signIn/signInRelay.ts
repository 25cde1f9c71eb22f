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

/** Callback ports of sign-ins about which the user is being asked, on all connections. */
const portsAsking = new Set<number>();

/** The latest sign-ins and errors of a host, which count against its limits. They survive a reconnect. */
interface HostMemory {
  opened: { href: string; at: number; by: SignInRelay }[];
  reported: Partial<Record<'mismatch' | 'local redirect', number>>;
}

/** The memory of each host, by destination. */
const memories = new Map<string, HostMemory>();

function memoryOf(destination: string): HostMemory {
  const known = memories.get(destination) ?? { opened: [], reported: {} };
  memories.set(destination, known);
  return known;
}

/** Asks the user for a yes or no. The signal closes the question when the connection has ended. */
type Question = (about: string, signal: AbortSignal) => Promise<boolean>;

export interface SignInRelayOptions extends CallbackPortOptions {
  /** The host, normalised by `parseSshDestination`. */
  destination: string;
  /** Called for a failed sign-in of which the user should be told. */
  onError: (error: RemoteError) => void;
  openExternal: (url: string) => Promise<unknown>;
  /** Asks about a sign-in with the given identity provider of an organization. */
  confirmOrganizationSignIn: Question;
  /** Asks about a sign-in at the given origin. Without this question, only the server's own sign-ins are relayed. */
  confirmLoopbackSignIn?: Question;
}

/**
 * Opens web addresses for a host in the system's browser, and passes the callbacks of its sign-ins on to it. A
 * callback is a request to a port of this computer. The host gets no other request.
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

  /** Settles when no listener is being started. */
  get settled(): Promise<unknown> {
    return this.#port.settled;
  }

  /** Cancels the present sign-in. */
  close(): Promise<void> {
    return this.#port.close();
  }

  /** Opens a link or new window of the host's page, which may be any sign-in. */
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

  /** Opens an address for the host's language server, which must be one of the server's own sign-ins. */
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
    // The redirect may name `localhost`, which the browser may resolve to either address.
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

  /** Listens before the browser opens, so that no other program on this computer can take the callback's port. */
  async #listenThenOpen(url: URL, target: SignInTarget): Promise<void> {
    const { label, onError } = this.#options;
    // Checked again, as the user may have taken a while to answer.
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

  /** Asks the user about a sign-in. False if the connection ends before the answer. */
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

  /** Limits how often a host may open sign-ins. Sign-ins that the user declines count, too. */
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

  /** Reports an error to the user, but each kind only once in a while, as a host could cause it without end. */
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
