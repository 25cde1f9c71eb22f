import type { IpcRenderer, WebFrame } from 'electron';

/** Characters of a box's text that are sent to the main process, which shows fewer. */
const MAX_TEXT_CHARS = 10_000;

interface BoxElectron {
  ipcRenderer: Pick<IpcRenderer, 'sendSync'>;
  webFrame: Pick<WebFrame, 'executeJavaScript'>;
}

/**
 * Gives an SSH host's page an `alert` and a `confirm` that the main process shows, in turn with its own questions.
 * Chromium's are turned off, since they could cover such a question and get the click for it.
 */
export function installMessageBoxes({ ipcRenderer, webFrame }: BoxElectron): void {
  for (const kind of ['alert', 'confirm']) {
    // The window would lose its listeners when a script calls `document.open`.
    performance.addEventListener(`vmr-${kind}`, (event) => {
      const { data: text } = event as MessageEvent<string>;
      const isAgreed = ipcRenderer.sendSync('ssh:message-box', kind, text.slice(0, MAX_TEXT_CHARS));
      if (isAgreed === true) event.preventDefault();
    });
  }
  webFrame.executeJavaScript(`(${replaceBoxes})()`).catch(() => {});
}

/** Runs in the page's main world. It is sent as text, and can use nothing outside itself. */
function replaceBoxes(): void {
  const ask = (eventName: string, text: unknown) => {
    // Like Chromium's, these boxes don't show while the page is being left.
    if (/^(beforeunload|pagehide|unload)$/.test(window.event?.type ?? '')) return false;
    const event = new MessageEvent(eventName, { data: String(text), cancelable: true });
    return !performance.dispatchEvent(event);
  };
  Object.assign(window, {
    alert: (text: unknown = '') => void ask('vmr-alert', text),
    confirm: (text: unknown = '') => ask('vmr-confirm', text),
  });
}
