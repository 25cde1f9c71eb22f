/** Passes the run's port to `jailBootstrap.page.ts`. The port and that script may come in either order. */
import { ipcRenderer } from 'electron';
import {
  SCRIPT_JAIL_PORT_CHANNEL,
  SCRIPT_JAIL_PORT_MESSAGE_TYPE,
} from '../../windows/bridge/scriptJailPort.ts';
import { JAIL_READY_MESSAGE_TYPE } from './jailMessages.ts';

let heldPorts: MessagePort[] = [];
let isMainWorldReady = false;

window.addEventListener('message', ({ data }) => {
  if (data?.type !== JAIL_READY_MESSAGE_TYPE) return;
  isMainWorldReady = true;
  deliver();
});
ipcRenderer.on(SCRIPT_JAIL_PORT_CHANNEL, ({ ports }) => {
  heldPorts = [...ports];
  deliver();
});

function deliver(): void {
  if (!isMainWorldReady || heldPorts.length === 0) return;
  window.postMessage({ type: SCRIPT_JAIL_PORT_MESSAGE_TYPE }, '*', heldPorts);
  heldPorts = [];
}
