import { app } from '../app/app.ts';
import { oneTime, preventable } from '../electronObject.ts';

/**
 * Emits `select-client-certificate` as if a server had asked a page for a certificate. Returns the one that the
 * server would get. A real server can't be used, as the protocol can't answer Chromium's choice.
 */
export function requestClientCertificate(
  contents: Electron.WebContents | null,
  url: string,
  installed: Electron.Certificate[],
): Promise<Electron.Certificate | undefined> {
  const { promise, resolve } = Promise.withResolvers<Electron.Certificate | undefined>();
  const event = preventable();
  app.emit('select-client-certificate', event, contents, url, installed, oneTime(resolve));
  // Without a listener that prevents it, Electron takes the first certificate.
  if (!event.defaultPrevented) resolve(installed[0]);
  return promise;
}
