import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { atMostPerSecond } from '../../util/rateLimits.ts';
import { within } from '../../util/within.ts';
import { notifyGuestAgentControlArmed } from '../agentControl.ts';
import type { DialogDecision, DialogPolicy } from '../channels/records.ts';
import { frameSessionsOf } from '../frameSessions.ts';
import type { GuestFallbackContext } from '../guestHosts.ts';
import { PageDomain } from '../pageDomain.ts';
import { guestPromptController } from '../prompts/guestPromptController.ts';
import { ensureGuestDebuggerAttached } from '../sharedDebugger.ts';
import { extractComparableOrigin, isGuestOnBlankOrEmptyUrl } from '../urls/comparableOrigins.ts';
import { isBlankPopupUrl } from '../urls/webOrigins.ts';
import { DialogInterceptor } from './dialogInterceptor.ts';
import {
  type DialogAnswer,
  type DialogType,
  defaultAcceptForDismissPolicy,
  dialogAnswerFor,
  mainWorldConfigFor,
  normalizeDialogType,
} from './dialogRules.ts';
import {
  MAX_DIALOG_TEXT_LENGTH,
  MAX_REPORTED_DIALOGS_PER_SECOND,
  type MainWorldDialogReport,
} from './mainWorldDialogs.ts';

export const WEBVIEW_DIALOG_OPENING_CHANNEL = 'webview:javascript-dialog-opening';

/** The message that tells the Hub page of a dialog. */
export interface GuestDialogEvent {
  dialogId: string;
  webContentsId: number;
  tabKey?: string;
  type: DialogType;
  message: string;
  defaultPrompt: string;
  url: string;
  /** Whether the dialog is answered already. Otherwise it waits for the Hub page, or couldn't be answered. */
  handled: boolean;
  accepted?: boolean;
  userInput?: string;
}

interface Outcome extends Pick<GuestDialogEvent, 'handled' | 'accepted'> {
  userInput?: string | undefined;
}

export interface GuestDialogsOptions {
  manualTimeoutMs: number;
  pageEnableTimeoutMs: number;
  nextDialogId(): string;
}

/** The fields used of the protocol event `Page.javascriptDialogOpening`. */
interface DialogOpening {
  type: string;
  message?: string;
  defaultPrompt?: string;
  url?: string;
}

/** A dialog that waits for the Hub page's answer. */
interface PendingDialog {
  dialogId: string;
  type: DialogType;
  timer: NodeJS.Timeout;
}

/** The dialogs of one guest. Electron shows them to the user unless an agent is at work on the guest. */
export class GuestDialogs {
  readonly guest: WebContents;
  /** The Hub page that has set the policy. It is told of the dialogs, unless the guest is a tab. */
  owner: WebContents | undefined;
  /** Returns the current state of a tab. Undefined for other guests. */
  context: (() => GuestFallbackContext) | undefined;
  readonly #options: GuestDialogsOptions;
  readonly #domain: PageDomain;
  readonly #interceptor: DialogInterceptor;
  readonly #mayReport = atMostPerSecond(MAX_REPORTED_DIALOGS_PER_SECOND);
  #policy: DialogPolicy | undefined;
  #pending: PendingDialog | undefined;
  /** A dialog that opened while no agent was at work. It waits for the user, and blocks the page. */
  #usersDialog: DialogOpening | undefined;

  constructor(guest: WebContents, options: GuestDialogsOptions) {
    this.guest = guest;
    this.#options = options;
    this.#domain = new PageDomain(guest, options.pageEnableTimeoutMs);
    this.#interceptor = new DialogInterceptor(guest, this.#domain, () =>
      this.isArmed ? mainWorldConfigFor(this.#policy) : undefined,
    );
    this.#followSession();
    this.#followNavigations();
  }

  get isArmed(): boolean {
    return Boolean(this.#policy?.enabled || this.context?.().isAgentStepActive);
  }

  setPolicy(policy: DialogPolicy): Promise<boolean> {
    this.#policy = { ...policy };
    return policy.enabled ? this.#takeOver() : this.#release();
  }

  endPolicy(): Promise<boolean> {
    this.#policy = undefined;
    return this.syncContext();
  }

  /** Called when an agent's step has begun or ended in the tab. */
  syncContext(): Promise<boolean> {
    return this.isArmed ? this.#takeOver() : this.#release();
  }

  /** Takes the Hub page's answer to the waiting dialog. False if none waits, or another one. */
  async answer({ dialogId, accept, promptText }: DialogDecision): Promise<boolean> {
    if (!this.#pending || (dialogId !== undefined && dialogId !== this.#pending.dialogId)) {
      return false;
    }
    this.#forgetPending();
    return this.#handle({ accept, ...(promptText !== undefined && { promptText }) });
  }

  dispose(): void {
    this.#policy = undefined;
    this.context = undefined;
    this.#forgetPending();
    this.#domain.reset();
    this.#interceptor.dispose();
  }

  #takeOver(): Promise<boolean> {
    notifyGuestAgentControlArmed(this.guest.id);
    guestPromptController.cancelForGuest(this.guest.id);
    // Dismissed, since an agent's policy must not agree to what the page has asked its user.
    if (this.#usersDialog) this.#decide(this.#usersDialog, undefined);
    return this.#arm();
  }

  async #release(): Promise<boolean> {
    this.#dismissPending();
    return this.#syncInterceptor();
  }

  async #arm(): Promise<boolean> {
    const { guest } = this;
    if (guest.isDestroyed() || !ensureGuestDebuggerAttached(guest.debugger)) return false;
    // A blank guest has nothing to intercept: its first real navigation begins that.
    const isIdle = !this.#domain.isEnabled && isGuestOnBlankOrEmptyUrl(guest);
    return isIdle || this.#intercept();
  }

  async #intercept(): Promise<boolean> {
    return (await this.#domain.enable()) && this.#syncInterceptor();
  }

  /**
   * Resolves with whether the page has taken the change in time. A blocked renderer takes it once it runs
   * again.
   */
  async #syncInterceptor(): Promise<boolean> {
    const synced = this.#interceptor.sync().then(() => true);
    return (await within(this.#options.pageEnableTimeoutMs, synced)) ?? false;
  }

  #followSession(): void {
    const { debugger: connection } = this.guest;
    connection.on('detach', () => {
      this.#domain.reset();
      this.#interceptor.forgetSession();
      this.#forgetPending();
    });
    connection.on('message', (_event, method, params, sessionId) => {
      if (sessionId) return;
      if (method === 'Page.javascriptDialogOpening') this.#opened(params);
      else if (method === 'Page.javascriptDialogClosed') this.#forgetPending();
      else if (!this.isArmed) return;
      else if (method === 'Runtime.bindingCalled') this.#reported(this.#interceptor.read(params));
      else if (method === 'Page.frameNavigated') this.#frameNavigated(params.frame);
    });
  }

  /**
   * Frames of the page's site report through the page. Those of other sites can't, so they get a binding of
   * their own.
   */
  #frameNavigated({ parentId, securityOrigin }: Protocol.Page.Frame): void {
    const pageOrigin = extractComparableOrigin('', this.guest.getURL());
    const isForeign = extractComparableOrigin(securityOrigin) !== pageOrigin;
    if (parentId && isForeign) void this.#interceptor.renewBinding();
  }

  #followNavigations(): void {
    const { guest } = this;
    guest.on('did-start-navigation', ({ url, isMainFrame }) => {
      const isReal = isMainFrame && !isBlankPopupUrl(url.trim());
      if (isReal && this.isArmed && !this.#domain.isEnabled) void this.#intercept();
    });
    guest.on('did-navigate', (_event, url) => {
      if (isBlankPopupUrl(url.trim()) || !this.isArmed) return;
      if (this.#domain.isEnabled) void this.#interceptor.renewBinding();
      else void this.#intercept();
    });
    guest.on('devtools-closed', () => {
      if (this.isArmed && !this.#domain.isEnabled) void this.#arm();
    });
  }

  /** Tells the Hub page of a dialog that the injected script has answered. */
  #reported(report: MainWorldDialogReport | undefined): void {
    if (!report) return;
    const { accepted, userInput } = report;
    const outcome = { handled: true, accepted: Boolean(accepted), userInput };
    this.#tell(this.#options.nextDialogId(), report, outcome);
  }

  /** The page waits for an answer: no agent is at work, or the injected script has missed the dialog. */
  #opened(opening: DialogOpening): void {
    if (this.isArmed) this.#decide(opening, this.#policy);
    else this.#usersDialog = opening;
  }

  /** Answers the dialog, or lets it wait for the Hub page. Without a policy it is dismissed. */
  #decide(opening: DialogOpening, policy: DialogPolicy | undefined): void {
    this.#usersDialog = undefined;
    const type = normalizeDialogType(opening.type);
    const dialogId = this.#options.nextDialogId();
    const answer = dialogAnswerFor(policy, type, opening.defaultPrompt ?? '');
    if (!answer) {
      this.#dismissPending();
      const timer = setTimeout(() => this.#dismissPending(), this.#options.manualTimeoutMs);
      this.#pending = { dialogId, type, timer: timer.unref() };
      this.#tell(dialogId, opening, { handled: false });
      return;
    }
    const { accept, promptText } = answer;
    void this.#handle(answer);
    this.#tell(dialogId, opening, {
      handled: true,
      accepted: accept,
      ...(type === 'prompt' && accept && { userInput: promptText }),
    });
  }

  #dismissPending(): void {
    if (!this.#pending) return;
    const { type } = this.#pending;
    this.#forgetPending();
    void this.#handle({ accept: defaultAcceptForDismissPolicy(type) });
  }

  #forgetPending(): void {
    this.#usersDialog = undefined;
    clearTimeout(this.#pending?.timer);
    this.#pending = undefined;
  }

  async #handle(answer: DialogAnswer): Promise<boolean> {
    try {
      await frameSessionsOf(this.guest).send('', 'Page.handleJavaScriptDialog', answer);
      return true;
    } catch {
      return false;
    } finally {
      // Also after a failure: another frame's dialog may have taken the place of this one.
      if (!this.guest.isDestroyed()) closeEngineBoxes(this.guest);
    }
  }

  #tell(
    dialogId: string,
    { type, message, defaultPrompt, url }: DialogOpening,
    { userInput, ...outcome }: Outcome,
  ): void {
    const tab = this.context?.();
    const host = tab?.hostSender ?? this.owner;
    if (!host || host.isDestroyed()) return;
    // The rate limit spares dialogs that wait for the Hub page's answer.
    if (!this.#mayReport() && outcome.handled) return;
    const textOf = (value: unknown) =>
      typeof value === 'string' ? value.slice(0, MAX_DIALOG_TEXT_LENGTH) : '';
    const tabKey = this.#policy?.tabKey || tab?.tabKey;
    const event: GuestDialogEvent = {
      dialogId,
      webContentsId: this.guest.id,
      ...(tabKey && { tabKey }),
      type: normalizeDialogType(type),
      message: textOf(message),
      defaultPrompt: textOf(defaultPrompt),
      url: textOf(url) || this.guest.getURL(),
      ...outcome,
      ...(typeof userInput === 'string' && { userInput: textOf(userInput) }),
    };
    host.send(WEBVIEW_DIALOG_OPENING_CHANNEL, event);
  }
}

/**
 * Electron shows a message box for each dialog, and leaves it open when the dialog was answered by the
 * protocol. Only this internal event closes the box, and any version of Electron may drop it.
 */
function closeEngineBoxes(guest: WebContents): void {
  try {
    (guest as NodeJS.EventEmitter).emit('-cancel-dialogs');
  } catch (error) {
    console.warn('[GuestDialogs] The box of an answered dialog stays open:', error);
  }
}
