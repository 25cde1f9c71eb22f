import { contextBridge, ipcRenderer } from 'electron';
import { COMPLETE, SETUP_COMPLETE, type WizardApi } from './channels.ts';

const wizardAPI: WizardApi = {
  completeWizard: (shouldDownload) => ipcRenderer.invoke(COMPLETE, shouldDownload),
  onSetupComplete(callback) {
    const listener = () => callback();
    ipcRenderer.on(SETUP_COMPLETE, listener);
    return () => void ipcRenderer.removeListener(SETUP_COMPLETE, listener);
  },
};

contextBridge.exposeInMainWorld('wizardAPI', wizardAPI);
