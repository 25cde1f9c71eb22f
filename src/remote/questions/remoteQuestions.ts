import { once } from 'node:events';
import type { BaseWindow, MessageBoxOptions, WebContents } from 'electron';
import { remoteBackendOf } from '../../windows/backends.ts';
import { interruptionLimits } from '../../windows/interruptions.ts';
import { openPageBoxes } from '../../windows/pageRecovery.ts';
import { resolveHubWindowFromWebContents } from '../../windows/registry.ts';
import { showBox } from '../../windows/showBox.ts';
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

const FOCUS_LIMIT_MS = 300;

/** What a question needs to know of the host that it is about. */
interface QuestionedHost {
  hostId: string;
  label: string;
  /** The host is forgotten: nobody waits for an answer any more. */
  disposed: boolean;
}

interface RemoteQuestionsOptions {
  /** The window in which a host's questions are asked. */
  windowOf: (hostId: string) => BaseWindow | undefined;
  /** Aborted once the host's connection ends, if it has one. */
  closedSignalOf: (hostId: string) => AbortSignal | undefined;
}

interface DisplaceQuestion {
  key: string;
  answer: Promise<boolean | undefined>;
  close: AbortController;
}

/**
 * All that the user is asked and told about SSH hosts in message boxes. A host chooses when most of
 * them come, so none may catch a click that was meant for something else, and no host can pile them up.
 */
export class RemoteQuestions {
  readonly hostQuestions = new HostQuestions((window) => this.prompts.isClosing(window));
  /** ssh's own prompts. */
  readonly prompts: PromptTurns = new PromptTurns(this.hostQuestions);
  readonly #options: RemoteQuestionsOptions;
  readonly #displaceQuestions = new WeakMap<QuestionedHost, DisplaceQuestion>();
  /** Windows on which `showSheet` shows one or waits to. */
  readonly #openSheets = new WeakSet<BaseWindow>();
  /** By host, until the application quits. */
  readonly #microphoneAnswers = new Map<string, boolean>();
  readonly #mayShowBox = interruptionLimits();
  readonly #microphoneQuestions = new Map<string, Promise<boolean>>();

  constructor(options: RemoteQuestionsOptions) {
    this.#options = options;
  }

  /**
   * Asks whether to stop a running server: true for the sheet's first button, false for any other,
   * undefined without an answer. All who ask about the same server share one question.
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

  isAskingToDisplace(host: QuestionedHost): boolean {
    return this.#displaceQuestions.has(host);
  }

  /** Ends the host's open question whether to stop a server, which has become pointless. */
  closeDisplaceQuestion(host: QuestionedHost): void {
    this.#displaceQuestions.get(host)?.close.abort();
  }

  /** Tells the user something, unless the window tells something already: a host could go on for ever. */
  async showSheet(window: BaseWindow, sheet: MessageBoxOptions): Promise<void> {
    if (window.isDestroyed() || this.#openSheets.has(window)) return;
    this.#openSheets.add(window);
    try {
      await this.hostQuestions.queue(window, async () => {
        if (!window.isDestroyed()) await showBox(window, sheet);
      });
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
    // The page chooses the moment: the user, who is elsewhere, isn't called back by it.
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
   * Shows an `alert` or `confirm` of a host's page, which stands still meanwhile. Gives whether the user agreed;
   * what the page may not show now is refused.
   */
  async showPageBox(page: WebContents, box: PageBox): Promise<boolean> {
    const window = resolveHubWindowFromWebContents(page);
    const { hostId = '', label = '' } = remoteBackendOf(page) ?? {};
    const closed = this.#options.closedSignalOf(hostId);
    if (!window || !closed || !this.#mayShowBox(page)) return false;
    const ending = new AbortController();
    const close = () => ending.abort();
    openPageBoxes.set(page, ending);
    page.once('render-process-gone', close);
    const signal = AbortSignal.any([closed, ending.signal]);
    const isAgreed = await this.#ask(window, { ...pageSheet(label, box), signal });
    page.off('render-process-gone', close);
    openPageBoxes.delete(page);
    if (!signal.aborted) await regainFocus(window);
    return isAgreed ?? false;
  }

  isMicrophoneRefused(hostId: string): boolean {
    return this.#microphoneAnswers.get(hostId) === false;
  }

  /** The host's next request asks again. */
  forgetMicrophoneAnswer(typedHost: string, configFile?: string): void {
    try {
      const { destination } = parseSshDestination(typedHost);
      this.#microphoneAnswers.delete(hostIdFor(destination, configFile));
    } catch {
      // What is no host has no answer.
    }
  }

  /** Such a provider may sign the user in without a click of theirs, on behalf of the host. */
  confirmOrganizationSignIn(
    host: QuestionedHost,
    provider: string,
    signal: AbortSignal,
  ): Promise<boolean> {
    return this.#confirm(host, { ...organizationSignInSheet(host.label, provider), signal });
  }

  /** The host gets the code, and may have opened the sign-in to an account that it once was allowed. */
  confirmLoopbackSignIn(
    host: QuestionedHost,
    origin: string,
    signal: AbortSignal,
  ): Promise<boolean> {
    return this.#confirm(host, { ...loopbackSignInSheet(host.label, origin), signal });
  }

  async #confirm(host: QuestionedHost, sheet: MessageBoxOptions): Promise<boolean> {
    // A box of the whole application would block every window.
    const window = host.disposed ? undefined : this.#options.windowOf(host.hostId);
    return window !== undefined && (await this.#ask(window, sheet)) === true;
  }

  async #askMicrophone(hostId: string, label: string, window: BaseWindow): Promise<boolean> {
    const signal = this.#options.closedSignalOf(hostId);
    const allowed = await this.#ask(window, { ...microphoneSheet(label), signal });
    if (allowed !== undefined) this.#microphoneAnswers.set(hostId, allowed);
    return allowed ?? false;
  }

  /** Whether the first button was pressed, if any was. */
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

/**
 * Waits until a window has the focus again that its message box had. On Linux that comes a moment later, and what the
 * page does next would count as done in the background.
 */
async function regainFocus(window: BaseWindow): Promise<void> {
  if (window.isDestroyed() || window.isFocused()) return;
  await once(window, 'focus', { signal: AbortSignal.timeout(FOCUS_LIMIT_MS) }).catch(() => {});
}
