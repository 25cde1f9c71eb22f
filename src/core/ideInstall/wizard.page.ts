import { WEB_FONT_URL } from '../../util/services.ts';
import type { WizardApi } from './channels.ts';

declare const wizardAPI: WizardApi;

const find = <T extends HTMLElement>(id: string) => document.getElementById(id) as T;

wizardAPI.onSetupComplete(() => {
  find('step-setup').hidden = true;
  find('step-ask').hidden = false;
  find('explore').focus();
});

find('explore').addEventListener('click', () => {
  void wizardAPI.completeWizard(find<HTMLInputElement>('download').checked);
});

// In the page's HTML, a slow font service would delay the first paint.
document.head.append(
  Object.assign(document.createElement('link'), { rel: 'stylesheet', href: WEB_FONT_URL }),
);
