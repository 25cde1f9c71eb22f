import type { IpcRenderer, WebFrame } from 'electron';

interface BoxElectron {
  ipcRenderer: Pick<IpcRenderer, 'sendSync'>;
  webFrame: Pick<WebFrame, 'executeJavaScript'>;
}

/**
 * Gives an SSH host's page an `alert` and a `confirm` that the main process shows, in turn with its own questions.
 * The engine's are turned off, since they could lie over such a question and take the click for it.
 */
export function installMessageBoxes({ ipcRenderer, webFrame }: BoxElectron): void {
  for (const kind of ['alert', 'confirm']) {
    // Not on the window, which loses its listeners when a script writes the document anew.
    performance.addEventListener(`vmr-${kind}`, (event) => {
      const { data: text } = event as MessageEvent<string>;
      const isAgreed = ipcRenderer.sendSync('ssh:message-box', kind, text) === true;
      if (isAgreed) event.preventDefault();
    });
  }
  webFrame.executeJavaScript(`(${replaceBoxes})()`).catch(() => {});
}

/** Sent to the page's own world as text, so it uses nothing but itself. */
function replaceBoxes(): void {
  const ask = (eventName: string, text: unknown) => {
    // As with the engine's boxes, a page that is being left can't hold that up.
    if (/^(beforeunload|pagehide|unload)$/.test(window.event?.type ?? '')) return false;
    const event = new MessageEvent(eventName, { data: String(text), cancelable: true });
    return !performance.dispatchEvent(event);
  };
  Object.assign(window, {
    alert: (text: unknown = '') => void ask('vmr-alert', text),
    confirm: (text: unknown = '') => ask('vmr-confirm', text),
  });
}
