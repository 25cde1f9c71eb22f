import { app } from '../app/app.ts';
import { preventable } from '../offered.ts';

/**
 * Poses as a server that asks a page for one of the user's certificates, and gives the one that the server
 * gets, if any. A real server can't: the protocol has no way to answer the engine's own choice.
 */
export function requestClientCertificate(
  contents: Electron.WebContents | null,
  url: string,
  installed: Electron.Certificate[],
): Promise<Electron.Certificate | undefined> {
  const { promise, resolve } = Promise.withResolvers<Electron.Certificate | undefined>();
  const event = preventable();
  app.emit('select-client-certificate', event, contents, url, installed, resolve);
  // Electron then takes the first one, without a question.
  if (!event.defaultPrevented) resolve(installed[0]);
  return promise;
}
