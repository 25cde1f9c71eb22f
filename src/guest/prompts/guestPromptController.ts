import {
  type Event,
  session as electronSession,
  type IpcMainEvent,
  type WebContentsDidStartNavigationEventParams as NavigationStart,
  type Session,
  type WebContents,
  type WebFrameMain,
} from 'electron';
import { getPageScriptPath } from '../../util/paths.ts';
import { atMostIn } from '../../util/rateLimits.ts';
import { isGuestAgentControlled } from '../agentControl.ts';
import { onDocumentGone } from '../documentEnd.ts';
import { type GuestHost, type GuestHostContext, GuestHosts } from '../guestHosts.ts';
import { GuestParts } from '../guestParts.ts';
import { cutForHubPage } from '../textLimits.ts';
import { clampText, type HumanPrompt, readPrompt } from './humanPrompts.ts';

export const WEBVIEW_PROMPT_REQUEST_CHANNEL = 'webview:prompt-request';
/**
 * Prompt cards that a guest may open in a minute while its user answers none. A new card replaces the last one,
 * so frames that ask by turns would flood the Hub page, and leave no card open long enough to be answered.
 */
const MAX_UNANSWERED_CARDS_PER_MINUTE = 10;
const DEFAULT_HUMAN_PROMPT_TIMEOUT_MS = 5 * 60_000;

const newCardLimit = () => atMostIn(60_000, MAX_UNANSWERED_CARDS_PER_MINUTE);

/** The message that makes a Hub page show or withdraw a prompt card. */
export interface GuestPromptRequest extends HumanPrompt {
  promptId: string;
  webContentsId: number;
  tabKey?: string;
  origin: string;
  url: string;
  /** Set when the card is to be withdrawn. */
  dismissed?: true;
}

/** An open `prompt`, which blocks its page until it is settled. */
interface PendingHumanPrompt {
  promptId: string;
  guestId: number;
  hostSender: WebContents;
  /** Answers the page, once. With `withdraw` the Hub page is told to close its card. */
  settle(value: string | null, withdraw: boolean): void;
}

/**
 * Lets the user answer a page's `prompt` on a card of the Hub page. Only that page's renderer process is
 * blocked meanwhile. Pages that are hidden or driven by an agent get null at once.
 */
export class GuestPromptController {
  readonly #timeoutMs: number;
  /** Hub pages that can show cards. */
  readonly #hosts = new GuestHosts((page) => this.#dropHost(page));
  readonly #pending = new Map<string, PendingHumanPrompt>();
  readonly #limits = new GuestParts(() => ({ mayOpenCard: newCardLimit() }));
  #onVisibilityChange: (tabKey: string, open: boolean) => void = () => {};
  #lastPrompt = 0;

  constructor({ timeoutMs = DEFAULT_HUMAN_PROMPT_TIMEOUT_MS } = {}) {
    this.#timeoutMs = timeoutMs;
  }

  setHostResolver(resolve: (guestId: number) => GuestHostContext | null): void {
    this.#hosts.resolve = resolve;
  }

  /** The listener is called when the card of a tab opens or closes. */
  setPromptVisibilityListener(listener: (tabKey: string, open: boolean) => void): void {
    this.#onVisibilityChange = listener;
  }

  setHostSubscribed(page: WebContents, subscribed: boolean): void {
    this.#hosts.setSubscribed(page, subscribed);
  }

  /** Handles the synchronous IPC message of a page's `prompt`. The page is blocked until `returnValue` is set. */
  handleSyncPrompt(event: IpcMainEvent, request: unknown): void {
    const { sender: guest, senderFrame: frame } = event;
    const isPersons = !guest.isDestroyed() && !isGuestAgentControlled(guest.id);
    const host = isPersons ? this.#hosts.of(guest) : undefined;
    const canAsk = host?.visible && this.#hosts.canAsk(host);
    // A prompt of a document that was left would seem to come from the next one.
    const isInPage = frame && !frame.isDestroyed() && !frame.detached;
    if (canAsk && isInPage && this.#limits.of(guest).mayOpenCard()) {
      this.#ask(event, { guest, frame }, host, readPrompt(request));
    } else event.returnValue = null;
  }

  /** Takes the Hub page's answer. False if the prompt is settled already. */
  respondPrompt(pageId: number, promptId: unknown, value: string | null): boolean {
    const prompt = this.#pending.get(promptId as string);
    if (!prompt) return false;
    if (prompt.hostSender.id !== pageId) {
      throw new Error(`Prompt ${promptId} is not owned by the calling renderer`);
    }
    const limit = this.#limits.find(prompt.guestId);
    if (limit) limit.mayOpenCard = newCardLimit();
    prompt.settle(value === null ? null : clampText(value), false);
    return true;
  }

  /** Answers the guest's open prompt with null. Returns whether there was one. */
  cancelForGuest(guestId: number): boolean {
    const prompt = [...this.#pending.values()].find((pending) => pending.guestId === guestId);
    prompt?.settle(null, true);
    return prompt !== undefined;
  }

  #dropHost(page: WebContents): void {
    for (const prompt of [...this.#pending.values()]) {
      if (prompt.hostSender === page) prompt.settle(null, false);
    }
  }

  #ask(
    event: IpcMainEvent,
    { guest, frame }: { guest: WebContents; frame: WebFrameMain },
    { hostSender, tabKey }: GuestHost,
    prompt: HumanPrompt,
  ): void {
    const webContentsId = guest.id;
    this.cancelForGuest(webContentsId);
    const promptId = `hprompt_${++this.#lastPrompt}`;
    const url = frame.url || guest.getURL();
    const origin = deriveVerifiedOrigin(frame.origin, url);
    const request: GuestPromptRequest = {
      promptId,
      webContentsId,
      ...(tabKey && { tabKey }),
      origin,
      url: cutForHubPage(url),
      ...prompt,
    };

    const settle = (value: string | null, withdraw: boolean) => {
      if (!this.#pending.delete(promptId)) return;
      clearTimeout(timer);
      clearInterval(frameCheck);
      guest.off('did-start-navigation', onNavigationStart);
      unwatch();
      if (tabKey) this.#onVisibilityChange(tabKey, false);
      if (withdraw && !hostSender.isDestroyed()) {
        hostSender.send(WEBVIEW_PROMPT_REQUEST_CHANNEL, { ...request, dismissed: true });
      }
      event.returnValue = value;
    };
    const withdrawCard = () => settle(null, true);
    const onNavigationStart = (start: Event<NavigationStart>) => {
      const isOurs = start.isMainFrame || start.frame === frame;
      if (isOurs && !start.isSameDocument) withdrawCard();
    };
    const timer = setTimeout(withdrawCard, this.#timeoutMs).unref();
    // Electron has no event for a frame that is taken out of its page.
    const frameCheck = setInterval(() => {
      if (frame.isDestroyed() || frame.detached) withdrawCard();
    }, 500).unref();
    guest.on('did-start-navigation', onNavigationStart);
    const unwatch = onDocumentGone(guest, withdrawCard);

    this.#pending.set(promptId, { promptId, guestId: webContentsId, hostSender, settle });
    if (tabKey) this.#onVisibilityChange(tabKey, true);
    hostSender.send(WEBVIEW_PROMPT_REQUEST_CHANNEL, request);
  }
}

export const guestPromptController = new GuestPromptController();

/** Gives pages of the session a working `prompt`, from their next document on. */
export function configureSessionPromptPreload(session: Session): void {
  const id = 'human-prompt';
  if (session === electronSession.defaultSession) return;
  if (session.getPreloadScripts().some((script) => script.id === id)) return;
  session.registerPreloadScript({ type: 'frame', id, filePath: getPageScriptPath('humanPrompt') });
}

/** What the card shows as the asking site: the origin of a web page, else the scheme of its address. */
export function deriveVerifiedOrigin(frameOrigin: string, url: string): string {
  const isWeb = (parsed: URL | null) => parsed !== null && /^https?:$/.test(parsed.protocol);
  const [byFrame, byUrl] = [URL.parse(frameOrigin), URL.parse(url)];
  const web = [byFrame, byUrl].find(isWeb);
  return web?.origin ?? (byUrl?.protocol.slice(0, -1) || 'unknown');
}
