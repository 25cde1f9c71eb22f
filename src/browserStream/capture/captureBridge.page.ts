import { contextBridge, ipcRenderer } from 'electron';
import {
  BROWSER_STREAM_ACK_CHANNEL,
  BROWSER_STREAM_COMMAND_CHANNEL,
  BROWSER_STREAM_EVENT_CHANNEL,
  type CaptureBridge,
} from './captureMessages.ts';

const vmrBrowserCapture: CaptureBridge = {
  onCommand: (handler) =>
    void ipcRenderer.on(BROWSER_STREAM_COMMAND_CHANNEL, (_event, command) => handler(command)),
  ackCommand: (ack) => ipcRenderer.send(BROWSER_STREAM_ACK_CHANNEL, ack),
  sendEvent: (event) => ipcRenderer.send(BROWSER_STREAM_EVENT_CHANNEL, event),
};

contextBridge.exposeInMainWorld('vmrBrowserCapture', vmrBrowserCapture);
