/** Preload script of all frames of guests. Runs scripts there for the main process. */
import { ipcRenderer, webFrame } from 'electron';
import {
  FRAME_READY_CHANNEL,
  type FrameRun,
  type FrameRunResult,
  RUN_IN_FRAME_CHANNEL,
  SHOW_PICKER_EVENT,
} from './frameMessages.ts';

let stylesKey = '';

ipcRenderer.on(RUN_IN_FRAME_CHANNEL, async ({ ports: [port] }, run: FrameRun) => {
  const { worldId, scripts, userGesture, styles } = run;
  const answer = (result: FrameRunResult) => port?.postMessage(result);
  try {
    if (styles !== undefined) {
      if (stylesKey) webFrame.removeInsertedCSS(stylesKey);
      stylesKey = styles && webFrame.insertCSS(styles, { cssOrigin: 'user' });
    }
    answer({
      value: await webFrame.executeJavaScriptInIsolatedWorld(worldId, scripts, userGesture),
    });
  } catch (error) {
    // Also reached when the value can't be cloned.
    answer({ error: String(error) });
  }
});

/**
 * Makes `showPicker` dispatch `SHOW_PICKER_EVENT` first. Runs in the page's own world, where the proxy looks
 * like the native function.
 */
function askBeforePickers(question: string): void {
  // Taken now, as the page's scripts may replace these globals later.
  const Asked = CustomEvent;
  const dispatch = dispatchEvent.bind(window);
  const { prototype } = HTMLInputElement;
  prototype.showPicker = new Proxy(prototype.showPicker, {
    apply(showPicker, input: HTMLInputElement, args) {
      const asked = new Asked(question, { cancelable: true, detail: input?.type });
      return dispatch(asked) ? Reflect.apply(showPicker, input, args) : undefined;
    },
  });
}

const tellReady = () => {
  ipcRenderer.send(FRAME_READY_CHANNEL);
  webFrame.executeJavaScript(`(${askBeforePickers})('${SHOW_PICKER_EVENT}')`).catch(() => {});
};
if (document.documentElement) tellReady();
else {
  // Chromium may drop messages to a frame whose document has no root element yet.
  new MutationObserver((_changes, observer) => {
    observer.disconnect();
    tellReady();
  }).observe(document, { childList: true });
}
