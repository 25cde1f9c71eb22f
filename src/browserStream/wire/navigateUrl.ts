import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import { MAX_URL_BYTES } from './wireLimits.ts';
import { isControlFree } from './wireText.ts';

/** Whether a viewer may lead a tab there. This machine and its network are open, as for the agent. */
export function validateBrowserViewerNavigateUrl(url: unknown): url is string {
  if (!isControlFree(url, MAX_URL_BYTES) || url !== url.trim()) return false;
  // As it is written: the parser mends much that other programs read in another way.
  const [written = ''] = url.split(/[?#]/, 1);
  if (!/^https?:\/\/[^/@]+(\/|$)/i.test(written) || written.includes('\\')) return false;
  const target = URL.parse(url);
  if (!target || target.username || target.password) return false;
  const { hostname } = target;
  if (hostname.startsWith('.') || hostname.includes('..')) return false;
  return (
    !isExternalOnlyAuthUrl(url) && validateWebviewNavigationUrl(url, TRUSTED_OPENER_ORIGIN).allowed
  );
}
