/** Runs in every frame of every guest, and runs scripts there for the main process. */
import { ipcRenderer, webFrame } from 'electron';
import {
  FRAME_READY_CHANNEL,
  type FrameRun,
  type FrameRunResult,
  RUN_IN_FRAME_CHANNEL,
  SHOW_PICKER_EVENT,
} from './frameRuns.ts';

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
    // Also when the value is nothing that can be sent.
    answer({ error: String(error) });
  }
});

/** Runs in the page's own world. A proxy passes for the engine's own function. */
function askBeforePickers(question: string): void {
  const { prototype } = HTMLInputElement;
  prototype.showPicker = new Proxy(prototype.showPicker, {
    apply(showPicker, input: HTMLInputElement, args) {
      const asked = new CustomEvent(question, { cancelable: true, detail: input?.type });
      return dispatchEvent(asked) ? Reflect.apply(showPicker, input, args) : undefined;
    },
  });
}

const tellReady = () => {
  ipcRenderer.send(FRAME_READY_CHANNEL);
  webFrame.executeJavaScript(`(${askBeforePickers})('${SHOW_PICKER_EVENT}')`).catch(() => {});
};
if (document.documentElement) tellReady();
else {
  // The engine may drop what it gets for a document without one.
  new MutationObserver((_changes, observer) => {
    observer.disconnect();
    tellReady();
  }).observe(document, { childList: true });
}
