import { setTimeout as pause } from 'node:timers/promises';
import type { WebContents } from 'electron';
import {
  isLoopbackHostname,
  mintActiveLsBootstrapToken,
  withBootstrapTokenFragment,
} from '../languageServer/bootstrapToken.ts';
import { getActiveLsBaseUrl } from '../languageServer/endpoint.ts';
import { redactUrlTokens } from '../languageServer/redaction.ts';
import { ERR_ABORTED } from '../util/netErrors.ts';
import { DEV_URL } from '../util/runMode.ts';
import { isSameOrigin } from './externalLinks.ts';
import { canBeReplaced } from './pageRecovery.ts';
import { getHubWebContents, type HubWindow, hubWindowRecord } from './registry.ts';

/** Pauses between retries. A change of network breaks off all loads, also those from this computer. */
export const RETRY_PAUSES_MS: readonly number[] = [250, 500, 1000, 2000, 4000, 8000];

interface LoadOptions {
  /** Loads the page without a one-time token of the local language server. */
  skipBootstrapMint?: boolean;
}

/**
 * Loads an address into a Hub window, with a one-time token if it is on the local language server. Resolves once the
 * load has ended, and never rejects. A newer call replaces this one.
 */
export async function loadHubWindowUrl(
  window: HubWindow,
  url: string,
  { skipBootstrapMint = false }: LoadOptions = {},
): Promise<void> {
  const record = hubWindowRecord(window);
  if (!record) return;
  const navigation = ++record.navigations;
  record.address = url;
  const base = getActiveLsBaseUrl();
  if (skipBootstrapMint || DEV_URL || !base || !isSameOrigin(url, base)) {
    record.isBootstrapping = false;
    await load(window, url);
    return;
  }
  record.isBootstrapping = true;
  try {
    for (let tries = 0; ; tries++) {
      const token = await mintActiveLsBootstrapToken();
      if (navigation !== record.navigations || window.isDestroyed()) return;
      const signedIn = withBootstrapTokenFragment(url, token);
      console.log(`[AuthBootstrap] Loading Hub window URL: ${redactUrlTokens(signedIn)}`);
      const hasFailed = await load(window, signedIn);
      if (!hasFailed && !token) await signInLate(window, url, navigation);
      const retryPause = RETRY_PAUSES_MS[tries];
      if (!hasFailed || retryPause === undefined) return;
      await pause(retryPause, undefined, { ref: false });
      // When the server has moved, `core/main.ts` loads the page from there.
      if (navigation !== record.navigations || window.isDestroyed()) return;
      if (getActiveLsBaseUrl() !== base) return;
    }
  } finally {
    if (navigation === record.navigations) record.isBootstrapping = false;
  }
}

/** Loads a page once more that came without a token, because the server was too slow to give one. */
async function signInLate(window: HubWindow, url: string, navigation: number): Promise<void> {
  const token = await mintActiveLsBootstrapToken();
  const isNewest = navigation === hubWindowRecord(window)?.navigations && !window.isDestroyed();
  if (token && isNewest) await load(window, withBootstrapTokenFragment(url, token));
}

/** Resolves to whether the load has failed. An aborted one counts as successful, since a newer one replaces it. */
async function load(window: HubWindow, url: string): Promise<boolean> {
  const contents = getHubWebContents(window);
  if (!contents || contents.isDestroyed()) return false;
  try {
    await navigate(contents, url);
  } catch (error) {
    const { code, errno, message } = error as { code?: string; errno?: number; message: string };
    if (errno === ERR_ABORTED) return false;
    if (window.isDestroyed() || contents.isDestroyed()) return false;
    // The message of an error with a code holds the whole address.
    const reason = code ? `${code} (${errno})` : message;
    console.error(`[HubWindow] loadURL failed for ${redactUrlTokens(url)}: ${reason}`);
    return true;
  }
  return false;
}

/** Loads an address from its server, even if the page shows it already. Rejects like `loadURL`. */
export async function navigate(contents: WebContents, url: string): Promise<void> {
  if (!(await canBeReplaced(contents))) return;
  // Chromium would keep the document if only the fragment differs, though its server may be gone.
  const isSamePage = withoutFragment(contents.getURL()) === withoutFragment(url);
  if (isSamePage) await contents.loadURL('about:blank');
  await contents.loadURL(url);
  // Keeps the user from going back to a server that is gone, or to the blank page.
  contents.navigationHistory.clear();
}

const withoutFragment = (url: string) => url.replace(/#.*/s, '');

/** Moves a local Hub address onto the port that the language server listens on now. */
export function resolveCurrentHubUrl(url: string): string {
  const base = getActiveLsBaseUrl();
  if (DEV_URL || !base) return url;
  const current = URL.parse(url);
  const active = new URL(base);
  if (!current || current.protocol !== active.protocol || !isLoopbackHostname(current.hostname)) {
    return url;
  }
  return `${base}${current.pathname}${current.search}${current.hash}`;
}
