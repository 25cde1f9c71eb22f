/**
 * Runs in every frame of guests before the page does, and gives it a `prompt` that works: the shell's
 * own does nothing. It asks the main process, which lets the user answer in the Hub page.
 */
import { ipcRenderer, webFrame } from 'electron';
import { SET_PROMPT_FALLBACK_SYMBOL_KEY } from '../dialogs/mainWorldDialogs.ts';
import { HUMAN_PROMPT_SYNC_CHANNEL, readPrompt } from './humanPrompts.ts';
import { isProtectedIdentityProviderUrl } from './promptProtection.ts';

if (!isProtectedIdentityProviderWindow()) installWebviewPromptBridge();

function installWebviewPromptBridge(): void {
  // Events of these names pass between this world and the page's own. Not through the window, which loses
  // its listeners when a script writes the document anew.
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
  // Where that fails, the page keeps the shell's own.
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

/** Sent to the page's own world as text, so it uses nothing but itself. */
function runWebviewPromptMainWorldBootstrap(
  requestType: string,
  responseType: string,
  fallbackKey: string,
): void {
  // The page may change its globals later.
  const { parse, stringify } = JSON;
  const text = String;
  const Message = MessageEvent;
  const listen = addEventListener.bind(performance);
  const unlisten = removeEventListener.bind(performance);
  const dispatch = dispatchEvent.bind(performance);
  const currentEvent = Object.getOwnPropertyDescriptor(window, 'event')?.get?.bind(window);

  const { prompt } = {
    prompt(message: unknown = '', defaultValue: unknown = ''): string | null {
      // Whoever leaves a page is asked nothing by it.
      if (currentEvent?.()?.type === 'beforeunload') return null;
      const data = stringify({ message: text(message), defaultValue: text(defaultValue) });
      let result: string | null = null;
      const hear = (event: Event) => {
        event.stopImmediatePropagation();
        result = parse((event as MessageEvent<string>).data);
      };
      listen(responseType, hear, { once: true });
      // The answer comes before this returns.
      dispatch(new Message(requestType, { data }));
      unlisten(responseType, hear);
      return result;
    },
  };
  // An agent may be answering in the page's place: it gives this one back when it is done.
  const current = window.prompt as unknown as Record<symbol, unknown> | undefined;
  const setFallback = current?.[Symbol.for(fallbackKey)];
  if (typeof setFallback === 'function') return setFallback(prompt);
  const plain = { writable: true, enumerable: true, configurable: true };
  Object.defineProperty(window, 'prompt', { value: prompt, ...plain });
}

/** What can't be read belongs to another site, and counts as harmless. */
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
