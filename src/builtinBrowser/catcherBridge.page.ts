import { ipcRenderer, webUtils } from 'electron';
import { installCatcherInputBridge } from './catcherInput.page.ts';

/** Preload script of the catcher, the see-through page that lies over the tabs of three-layer windows. */
installCatcherInputBridge(window, ipcRenderer, Date.now, (file) => webUtils.getPathForFile(file));
