import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { within } from '../../util/within.ts';
import type { FileChooserPolicy } from '../channels/records.ts';
import { frameSessionsOf } from '../frameSessions.ts';
import type { DomPath } from '../frames/ownerGeometry.ts';
import type { GuestFallbackContext } from '../guestHosts.ts';
import { PageDomain } from '../pageDomain.ts';
import { ensureGuestDebuggerAttached } from '../sharedDebugger.ts';
import { isGuestOnBlankOrEmptyUrl } from '../urls/comparableOrigins.ts';
import { isBlankPopupUrl } from '../urls/webOrigins.ts';
import { syncPopupGuardIsolatedFlag } from './chooserFlag.ts';
import { type AllowedChooserFrame, verifySameOriginChooserFrame } from './chooserFrames.ts';
import { describeInput, type InputDescription } from './fileInputs.ts';
import { isGuestOnProtectedIdp, isProtectedIdentityProviderOriginUrl } from './protectedSignIns.ts';
import { actionErr, idpBlockedErr, type UploadResult } from './uploadResults.ts';
import {
  answerWithNothing,
  applyInterceptedChooserDecision,
  type GuestFileChooserDecision,
  type OpenChooser,
} from './uploads.ts';

const WEBVIEW_FILE_CHOOSER_OPENED_CHANNEL = 'webview:file-chooser-opened';

/** The message that tells the Hub page of an intercepted file chooser. */
export interface GuestFileChooserOpenedEvent {
  chooserId: string;
  webContentsId: number;
  tabKey?: string;
  multiple: boolean;
  url: string;
  frameOrigin: string;
  frameUrl?: string;
  /** The path from the page's document to the input, if an input has opened the chooser. */
  domPath?: DomPath;
}

export interface GuestFileChoosersOptions {
  chooserTimeoutMs: number;
  pageEnableTimeoutMs: number;
  nextChooserId(): string;
}

interface PendingFileChooser extends Omit<OpenChooser, 'loaderId' | 'takesFolder'> {
  chooserId: string;
  /** The frame that has opened the chooser. Undefined if the agent may not choose files there. */
  opened: Promise<AllowedChooserFrame | undefined>;
  input: Promise<InputDescription>;
  timer: NodeJS.Timeout;
}

/**
 * The file choosers of one guest. They are intercepted while an agent may answer them, and while the tab isn't
 * in front: there the system's picker would cover everything, so the page gets no files.
 */
export class GuestFileChoosers {
  readonly guest: WebContents;
  /** The Hub page that has set the policy. It is told of the choosers, unless the guest is a tab. */
  owner: WebContents | undefined;
  /** Returns the current state of a tab. Undefined for other guests. */
  context: (() => GuestFallbackContext) | undefined;
  readonly #options: GuestFileChoosersOptions;
  readonly #domain: PageDomain;
  #policy: FileChooserPolicy = { enabled: false, tabKey: undefined };
  /** The address of the last navigation: the frames may not show yet that it led to a sign-in page. */
  #lastNavigatedUrl = '';
  /** Undefined while unknown, as after the debugger session has ended. */
  #isIntercepting: boolean | undefined;
  #pending: PendingFileChooser | undefined;

  constructor(guest: WebContents, options: GuestFileChoosersOptions) {
    this.guest = guest;
    this.#options = options;
    this.#domain = new PageDomain(guest, options.pageEnableTimeoutMs);
    this.#followSession();
    guest.on('did-navigate', (_event, url) => this.#navigated(url.trim()));
  }

  /** Whether a click on a file input asks the agent instead of opening the system's picker. */
  get isAllowed(): boolean {
    return this.#policy.enabled && this.#isIntercepting === true && !this.#isOnProtectedIdp;
  }

  async setPolicy(policy: FileChooserPolicy): Promise<boolean> {
    const isRefused = policy.enabled && isGuestOnProtectedIdp(this.guest);
    this.#lastNavigatedUrl = '';
    this.#policy = { ...policy, enabled: policy.enabled && !isRefused };
    if (!this.#policy.enabled) {
      this.#cancelPending();
      await syncPopupGuardIsolatedFlag(this.guest, false);
      await this.syncInterception();
      return !isRefused;
    }
    if (!isGuestOnBlankOrEmptyUrl(this.guest)) return this.#arm();
    // For a blank guest the first real navigation does the rest.
    return ensureGuestDebuggerAttached(this.guest.debugger);
  }

  /** Starts or stops interception as the policy and the tab's state demand. Resolves with whether that worked. */
  async syncInterception(): Promise<boolean> {
    const { guest } = this;
    if (guest.isDestroyed()) return false;
    if (!this.#wantsInterception && !guest.debugger.isAttached()) {
      this.#isIntercepting = false;
      return true;
    }
    if (!ensureGuestDebuggerAttached(guest.debugger)) return false;
    // The policy or the tab's state may change while the page is told.
    while (this.#isIntercepting !== this.#wantsInterception) {
      const enabled = this.#wantsInterception;
      const isCurrent = this.#domain.watch();
      const isDone = await this.#intercept(enabled);
      if (!isCurrent()) return false;
      this.#isIntercepting = isDone ? enabled : undefined;
      if (!isDone) return false;
    }
    return true;
  }

  async answer(decision: GuestFileChooserDecision): Promise<UploadResult> {
    const { guest } = this;
    if (this.#isOnProtectedIdp) {
      this.#cancelPending();
      return idpBlockedErr;
    }
    const pending = this.#pending;
    const { chooserId } = decision;
    if (!pending) return actionErr('No open file chooser to handle (resolved or timed out)');
    if (typeof chooserId !== 'string' || !chooserId) {
      return actionErr('chooserId is required to handle a file chooser');
    }
    if (chooserId !== pending.chooserId) {
      return actionErr(`File chooser ${chooserId} is no longer active`);
    }
    const superseded = actionErr('File chooser was superseded or cancelled');
    const opened = await pending.opened;
    const { takesFolder = false } = await pending.input;
    if (this.#pending !== pending) return superseded;
    if (!opened) {
      this.#cancelPending();
      return actionErr('Intercepted file chooser is cross-origin or inactive');
    }
    if (guest.isDestroyed() || !ensureGuestDebuggerAttached(guest.debugger)) {
      this.#forgetPending();
      return actionErr('Guest debugger is unavailable for file chooser');
    }
    const current = await verifySameOriginChooserFrame(guest, pending.frameId);
    if (this.#pending !== pending) return superseded;
    if (current?.origin !== opened.origin) {
      this.#cancelPending();
      return actionErr('Page or frame origin changed since file chooser opened');
    }
    const chooser = { ...pending, loaderId: opened.loaderId, takesFolder };
    return applyInterceptedChooserDecision(guest, chooser, decision, () => this.#forgetPending());
  }

  dispose(): void {
    this.#domain.reset();
    this.#forgetPending();
  }

  get #suppressesPickers(): boolean {
    return this.context?.().suppressNativePopups ?? false;
  }
  get #isOnProtectedIdp(): boolean {
    return (
      isProtectedIdentityProviderOriginUrl(this.#lastNavigatedUrl) ||
      isGuestOnProtectedIdp(this.guest)
    );
  }
  get #wantsInterception(): boolean {
    return this.#suppressesPickers || (this.#policy.enabled && !this.#isOnProtectedIdp);
  }

  /** Lets clicks on file inputs pass only once it is certain that the system's picker stays closed. */
  async #arm(): Promise<boolean> {
    const isArmed =
      (await this.#domain.enable()) && (await this.syncInterception()) && this.isAllowed;
    await syncPopupGuardIsolatedFlag(this.guest, isArmed);
    return isArmed;
  }

  /** Tells each renderer process of the page. Resolves with whether that of the main frame has complied. */
  async #intercept(enabled: boolean): Promise<boolean> {
    const frames = frameSessionsOf(this.guest);
    if (enabled) await within(this.#options.pageEnableTimeoutMs, frames.attach());
    const sessionIds = ['', ...frames.all.keys()];
    const [isDone] = await Promise.all(sessionIds.map((id) => this.#interceptIn(id, enabled)));
    return isDone === true;
  }

  /** Limited in time, as a renderer process that hangs never answers. */
  async #interceptIn(sessionId: string, enabled: boolean): Promise<boolean> {
    const frames = frameSessionsOf(this.guest);
    const tell = async () => {
      // Both at once, as a click in the frame between them would open the system's picker.
      const enabling = sessionId && frames.send(sessionId, 'Page.enable');
      const set = frames.send(sessionId, 'Page.setInterceptFileChooserDialog', { enabled });
      await Promise.all([enabling, set]);
      return true;
    };
    const answer = tell().catch(() => false);
    return (await within(this.#options.pageEnableTimeoutMs, answer)) ?? false;
  }

  #followSession(): void {
    const { debugger: connection } = this.guest;
    connection.on('detach', () => {
      this.#domain.reset();
      this.#isIntercepting = undefined;
      this.#forgetPending();
      void syncPopupGuardIsolatedFlag(this.guest, false);
    });
    connection.on('message', (_event, method, params, sessionId = '') => {
      if (method === 'Page.fileChooserOpened') this.#opened(params, sessionId);
    });
    frameSessionsOf(this.guest).on('attached', ({ sessionId }) => {
      if (this.#wantsInterception) void this.#interceptIn(sessionId, true);
    });
  }

  #navigated(url: string): void {
    this.#cancelPending();
    this.#lastNavigatedUrl = url;
    if (this.#isOnProtectedIdp) {
      void syncPopupGuardIsolatedFlag(this.guest, false);
      void this.syncInterception();
    } else if (this.#policy.enabled && !isBlankPopupUrl(url)) void this.#arm();
  }

  /** Frames with a debugger session of their own are of other sites, where the agent may not choose files. */
  #opened(event: Protocol.Page.FileChooserOpenedEvent, sessionId: string): void {
    const { frameId, backendNodeId, mode } = event;
    if (sessionId || !this.#policy.enabled || this.#isOnProtectedIdp) {
      void answerWithNothing(this.guest, { backendNodeId }, sessionId);
      return;
    }
    this.#cancelPending();
    const timer = setTimeout(() => this.#cancelPending(), this.#options.chooserTimeoutMs).unref();
    const opened = verifySameOriginChooserFrame(this.guest, frameId);
    this.#pending = {
      frameId,
      backendNodeId,
      multiple: mode === 'selectMultiple',
      timer,
      chooserId: this.#options.nextChooserId(),
      opened,
      input: opened.then((frame) =>
        frame ? describeInput(this.guest, { ...frame, frameId, backendNodeId }) : {},
      ),
    };
    void this.#report(this.#pending, this.guest.getURL());
  }

  async #report(chooser: PendingFileChooser, url: string): Promise<void> {
    const opened = await chooser.opened;
    if (this.#pending !== chooser) return;
    if (!opened || !this.#policy.enabled || this.#isOnProtectedIdp) return this.#cancelPending();
    const { origin: frameOrigin, frameUrl } = opened;
    const { domPath, takesFolder = false } = await chooser.input;
    if (this.#pending !== chooser || this.guest.isDestroyed()) return;
    const tab = this.context?.();
    const host = tab?.hostSender ?? this.owner;
    if (!host || host.isDestroyed()) return this.#cancelPending();
    const { chooserId } = chooser;
    const tabKey = this.#policy.tabKey || tab?.tabKey;
    const event: GuestFileChooserOpenedEvent = {
      chooserId,
      webContentsId: this.guest.id,
      ...(tabKey && { tabKey }),
      multiple: chooser.multiple || takesFolder,
      url,
      frameOrigin,
      ...(frameUrl && { frameUrl }),
      ...(domPath && { domPath }),
    };
    host.send(WEBVIEW_FILE_CHOOSER_OPENED_CHANNEL, event);
  }

  /** Answers the waiting chooser with no files. */
  #cancelPending(): void {
    const pending = this.#pending;
    this.#forgetPending();
    if (pending) void answerWithNothing(this.guest, pending);
  }

  #forgetPending(): void {
    clearTimeout(this.#pending?.timer);
    this.#pending = undefined;
  }
}
