import { protocol } from 'electron';
import { FAVICON_SCHEME, type FaviconStore } from '../favicons/faviconStore.ts';
import { handlePluginRequest } from './pluginProxy.ts';

/** Scheme of the hidden page that captures tabs for remote viewers. */
export const BROWSER_STREAM_SCHEME = 'vmr-browser-stream';

/** Registers the application's own URL schemes. Electron allows that only before the "ready" event. */
export function registerCustomSchemes(): void {
  const page = { standard: true, secure: true };
  protocol.registerSchemesAsPrivileged([
    {
      scheme: 'plugin',
      privileges: {
        ...page,
        supportFetchAPI: true,
        corsEnabled: true,
        allowServiceWorkers: true,
        codeCache: true,
      },
    },
    { scheme: FAVICON_SCHEME, privileges: page },
    { scheme: BROWSER_STREAM_SCHEME, privileges: page },
  ]);
}

/** Serves plug-ins and icons to pages in the default session. Guests have other sessions, and can't load them. */
export function registerCustomSchemeHandlers(favicons: FaviconStore): void {
  protocol.handle('plugin', handlePluginRequest);
  protocol.handle(FAVICON_SCHEME, (request) => handleFaviconProtocolRequest(request, favicons));
}

export function handleFaviconProtocolRequest(request: Request, favicons: FaviconStore): Response {
  if (request.method !== 'GET') return new Response(null, { status: 405 });
  const { host, pathname } = new URL(request.url);
  const icon = pathname === '/' ? favicons.lookupFaviconToken(host) : undefined;
  if (!icon) return new Response(null, { status: 404 });
  return new Response(icon.bytes, {
    headers: {
      'Content-Type': icon.mime,
      'X-Content-Type-Options': 'nosniff',
      // Keeps scripts in an SVG icon from running if the icon is opened as a page.
      'Content-Security-Policy': "default-src 'none'; sandbox",
      'Cache-Control': 'no-store',
    },
  });
}
