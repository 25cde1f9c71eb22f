import type { BaseWindow, MessageBoxOptions, WebContents } from 'electron';
import { remoteBackendOf } from '../../windows/backends.ts';
import { interruptionLimitPerPage } from '../../windows/interruptions.ts';
import { openPageBoxes } from '../../windows/pageRecovery.ts';
import { resolveHubWindowFromWebContents } from '../../windows/registry.ts';
import { hasBox, showBox } from '../../windows/showBox.ts';
import { hostIdFor, parseSshDestination } from '../destination.ts';
import { type Displace, displaceKey } from '../displace.ts';
import { PromptTurns } from '../prompts/promptTurns.ts';
import { HostQuestions } from './hostQuestions.ts';
import {
  loopbackSignInSheet,
  microphoneSheet,
  notConnectedSheet,
  organizationSignInSheet,
  type PageBox,
  pageSheet,
} from './sheets.ts';

/** The host that a question is about. */
interface QuestionedHost {
  hostId: string;
  label: string;
  /** Whether the host's entry has been disposed: then no answer is needed. */
  disposed: boolean;
}

interface RemoteQuestionsOptions {
  /** The window on which a host's questions show. */
  windowOf: (hostId: string) => BaseWindow | undefined;
  /** A signal that is aborted when the host's connection ends. Undefined if the host isn't connected. */
  closedSignalOf: (hostId: string) => AbortSignal | undefined;
}

/** An open question whether to stop a host's server. */
interface DisplaceQuestion {
  key: string;
  answer: Promise<boolean | undefined>;
  close: AbortController;
}

/**
 * Shows all message boxes about SSH hosts. Hosts can choose when most of them appear. So none of them may catch a
 * click that was meant for something else, and a host can't pile them up.
 */
export class RemoteQuestions {
  readonly hostQuestions = new HostQuestions((window) => this.prompts.isClosing(window));
  /** Shows the prompts of ssh itself. */
  readonly prompts: PromptTurns = new PromptTurns(this.hostQuestions);
  readonly #options: RemoteQuestionsOptions;
  readonly #displaceQuestions = new WeakMap<QuestionedHost, DisplaceQuestion>();
  /** Windows on which a box of `showSheet` is open or queued. */
  readonly #openSheets = new WeakSet<BaseWindow>();
  /** Whether a host may use the microphone, by `hostId`. Kept until the application quits. */
  readonly #microphoneAnswers = new Map<string, boolean>();
  readonly #mayShowBox = interruptionLimitPerPage();
  readonly #microphoneQuestions = new Map<string, Promise<boolean>>();

  constructor(options: RemoteQuestionsOptions) {
    this.#options = options;
  }

  /**
   * Asks whether to stop a running server: true for the sheet's first button, false for any other, undefined without an
   * answer. Calls about the same server share one question.
   */
  askOnce(
    host: QuestionedHost,
    displace: Displace,
    window: BaseWindow,
    sheet: MessageBoxOptions,
    closing?: AbortSignal,
  ): Promise<boolean | undefined> {
    const key = displaceKey(displace);
    const open = this.#displaceQuestions.get(host);
    if (open?.key === key) return open.answer;
    open?.close.abort();
    const close = new AbortController();
    const signal = closing ? AbortSignal.any([close.signal, closing]) : close.signal;
    const answer = this.#ask(window, { ...sheet, signal });
    const question = { key, answer, close };
    this.#displaceQuestions.set(host, question);
    void answer.then(() => {
      if (this.#displaceQuestions.get(host) === question) this.#displaceQuestions.delete(host);
    });
    return answer;
  }

  /** Closes the question whether to stop the host's server, as a connect has succeeded without that. */
  closeDisplaceQuestion(host: QuestionedHost): void {
    this.#displaceQuestions.get(host)?.close.abort();
  }

  /** Tells the user something, unless the window shows such a box already: a host could cause them without end. */
  async showSheet(window: BaseWindow, sheet: MessageBoxOptions): Promise<void> {
    if (window.isDestroyed() || this.#openSheets.has(window)) return;
    this.#openSheets.add(window);
    try {
      await showBox(window, sheet);
    } catch (error) {
      console.warn(`[SSH] Could not show "${sheet.title}":`, error);
    } finally {
      this.#openSheets.delete(window);
    }
  }

  tellNotConnected(window: BaseWindow, label: string): Promise<void> {
    return this.showSheet(window, notConnectedSheet(label));
  }

  /** Whether a host's page may use the microphone. The user is asked once, in the page's own window. */
  async askMicrophone(hostId: string, label: string, page: WebContents): Promise<boolean> {
    const known = this.#microphoneAnswers.get(hostId) ?? this.#microphoneQuestions.get(hostId);
    if (known !== undefined) return known;
    const window = resolveHubWindowFromWebContents(page);
    // The page could ask at any time, so it must not interrupt a user who works in another window.
    if (!window || window.isDestroyed() || !window.isFocused()) return false;
    const question = this.#askMicrophone(hostId, label, window);
    this.#microphoneQuestions.set(hostId, question);
    try {
      return await question;
    } finally {
      this.#microphoneQuestions.delete(hostId);
    }
  }

  /**
   * Shows an `alert` or `confirm` of a host's page, whose renderer process is blocked meanwhile. Resolves to whether
   * the user has pressed "OK", and to false at once if the page may show no box now.
   */
  async showPageBox(page: WebContents, box: PageBox): Promise<boolean> {
    const window = resolveHubWindowFromWebContents(page);
    const { hostId = '', label = '' } = remoteBackendOf(page) ?? {};
    const closed = this.#options.closedSignalOf(hostId);
    if (!window || !closed) return false;
    // The window has no focus while it shows another box, for which this one waits.
    if (!hasBox(window) && !this.#mayShowBox(page)) return false;
    const ending = new AbortController();
    const close = () => ending.abort();
    openPageBoxes.set(page, ending);
    page.once('render-process-gone', close);
    const signal = AbortSignal.any([closed, ending.signal]);
    const isAgreed = await this.#ask(window, { ...pageSheet(label, box), signal });
    page.off('render-process-gone', close);
    openPageBoxes.delete(page);
    return isAgreed ?? false;
  }

  /** Whether the user has refused the microphone to a host. */
  isMicrophoneRefused(hostId: string): boolean {
    return this.#microphoneAnswers.get(hostId) === false;
  }

  /** Forgets the answer about the microphone, so that the host's next request asks the user again. */
  forgetMicrophoneAnswer(typedHost: string, configFile?: string): void {
    try {
      const { destination } = parseSshDestination(typedHost);
      this.#microphoneAnswers.delete(hostIdFor(destination, configFile));
    } catch {
      // No host has this name, so there is no answer to forget.
    }
  }

  /** Asks before a sign-in with an organization's provider, which may give the host access without a click. */
  confirmOrganizationSignIn(
    host: QuestionedHost,
    provider: string,
    signal: AbortSignal,
  ): Promise<boolean> {
    return this.#confirm(host, { ...organizationSignInSheet(host.label, provider), signal });
  }

  /** Asks before a sign-in whose code goes to the host. The provider may need no click if the host once had access. */
  confirmLoopbackSignIn(
    host: QuestionedHost,
    origin: string,
    signal: AbortSignal,
  ): Promise<boolean> {
    return this.#confirm(host, { ...loopbackSignInSheet(host.label, origin), signal });
  }

  async #confirm(host: QuestionedHost, sheet: MessageBoxOptions): Promise<boolean> {
    // Without a parent window, a message box would block the whole application.
    const window = host.disposed ? undefined : this.#options.windowOf(host.hostId);
    return window !== undefined && (await this.#ask(window, sheet)) === true;
  }

  async #askMicrophone(hostId: string, label: string, window: BaseWindow): Promise<boolean> {
    const signal = this.#options.closedSignalOf(hostId);
    const allowed = await this.#ask(window, { ...microphoneSheet(label), signal });
    if (allowed !== undefined) this.#microphoneAnswers.set(hostId, allowed);
    return allowed ?? false;
  }

  /** Whether the user has pressed the first button. Undefined without an answer. */
  async #ask(window: BaseWindow, sheet: MessageBoxOptions): Promise<boolean | undefined> {
    try {
      const answer = await this.hostQuestions.ask(window, sheet);
      return answer && answer.response === 0;
    } catch (error) {
      console.warn(`[SSH] Could not ask "${sheet.title}":`, error);
      return undefined;
    }
  }
}
