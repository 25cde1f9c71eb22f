import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import { MAX_URL_BYTES } from './wireLimits.ts';
import { isControlFree } from './wireText.ts';

/**
 * Whether a viewer may open the address in a tab. This machine and its network are allowed, as for agents.
 */
export function validateBrowserViewerNavigateUrl(url: unknown): url is string {
  if (!isControlFree(url, MAX_URL_BYTES) || url !== url.trim()) return false;
  // Checked as text first: the parser corrects much that other programs read differently.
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
