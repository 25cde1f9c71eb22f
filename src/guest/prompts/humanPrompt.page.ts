/**
 * Preload script of all frames of guests. Gives the page a `prompt` that works, as Electron's own does nothing:
 * this one asks the main process, which lets the user answer in the Hub page.
 */
import { ipcRenderer, webFrame } from 'electron';
import { SET_PROMPT_FALLBACK_SYMBOL_KEY } from '../dialogs/mainWorldDialogs.ts';
import { HUMAN_PROMPT_SYNC_CHANNEL, readPrompt } from './humanPrompts.ts';
import { isProtectedIdentityProviderUrl } from './promptProtection.ts';

if (!isProtectedIdentityProviderWindow()) installWebviewPromptBridge();

function installWebviewPromptBridge(): void {
  // Events of these types pass between the preload script's world and the page's own. They are dispatched on
  // `performance`, because the window loses its listeners when a script rewrites the document.
  const suffix = Math.random().toString(36).slice(2) + Date.now().toString(36);
  const requestType = `__vmr_hpr_${suffix}`;
  const responseType = `__vmr_hps_${suffix}`;
  const answer = (event: Event) => {
    event.stopImmediatePropagation();
    const reply = ask((event as MessageEvent<unknown>).data);
    performance.dispatchEvent(new MessageEvent(responseType, { data: JSON.stringify(reply) }));
  };
  performance.addEventListener(requestType, answer);
  const names = [requestType, responseType, SET_PROMPT_FALLBACK_SYMBOL_KEY];
  const code = `(${runWebviewPromptMainWorldBootstrap})(...${JSON.stringify(names)})`;
  // If that fails, the page keeps Electron's `prompt`.
  webFrame.executeJavaScript(code).catch(() => {});
}

function ask(request: unknown): string | null {
  try {
    const text = JSON.stringify(readPrompt(request));
    const reply: unknown = ipcRenderer.sendSync(HUMAN_PROMPT_SYNC_CHANNEL, text);
    return typeof reply === 'string' ? reply : null;
  } catch {
    return null;
  }
}

/** Sent to the page's own world as source text, so it can't use anything from outside. */
function runWebviewPromptMainWorldBootstrap(
  requestType: string,
  responseType: string,
  fallbackKey: string,
): void {
  // Taken now, as the page's scripts may replace these globals later.
  const { parse, stringify } = JSON;
  const text = String;
  const Message = MessageEvent;
  const listen = addEventListener.bind(performance);
  const unlisten = removeEventListener.bind(performance);
  const dispatch = dispatchEvent.bind(performance);
  const currentEvent = Object.getOwnPropertyDescriptor(window, 'event')?.get?.bind(window);

  const { prompt } = {
    prompt(message: unknown = '', defaultValue: unknown = ''): string | null {
      // As in any browser, a page can't ask while it is being left.
      if (currentEvent?.()?.type === 'beforeunload') return null;
      const data = stringify({ message: text(message), defaultValue: text(defaultValue) });
      let result: string | null = null;
      const hear = (event: Event) => {
        event.stopImmediatePropagation();
        result = parse((event as MessageEvent<string>).data);
      };
      listen(responseType, hear, { once: true });
      // The answer arrives during this call.
      dispatch(new Message(requestType, { data }));
      unlisten(responseType, hear);
      return result;
    },
  };
  // While an agent's dialog interceptor is installed, it takes this function and restores it later.
  const current = window.prompt as unknown as Record<symbol, unknown> | undefined;
  const setFallback = current?.[Symbol.for(fallbackKey)];
  if (typeof setFallback === 'function') return setFallback(prompt);
  const plain = { writable: true, enumerable: true, configurable: true };
  Object.defineProperty(window, 'prompt', { value: prompt, ...plain });
}

/**
 * Whether this window, its parent or the top window is a protected sign-in page. Windows of other origins can't
 * be read, and don't count.
 */
function isProtectedIdentityProviderWindow(): boolean {
  const reads = [window, parent, top ?? window].flatMap((frame) => [
    () => frame.location.href,
    () => frame.origin,
  ]);
  return reads.some((read) => {
    try {
      return isProtectedIdentityProviderUrl(read());
    } catch {
      return false;
    }
  });
}
