import { shell } from 'electron';

/** `confirmed`: the user or the application has chosen the link. `unconfirmed`: a page has navigated to it. */
type ExternalUrlPolicy = 'confirmed' | 'unconfirmed';

const UNCONFIRMED_ALLOWED_SCHEMES: ReadonlySet<string> = new Set(['http', 'https', 'mailto']);

const DENIED_EXTERNAL_SCHEMES: ReadonlySet<string> = new Set(
  [
    // Schemes that Chromium refuses to open externally, and a few more.
    'afp applescript data disk disks file hcp ie.http javascript mk ms-help nntp res shell vbscript',
    'view-source vnd.ms.radio',
    // Schemes that only Chromium itself can load.
    'about blob filesystem',
    // The application's own scheme for plug-ins.
    'plugin',
    // Office programs would load remote documents, which can steal credentials and hold macros.
    'ms-word ms-excel ms-powerpoint ms-visio ms-access ms-project ms-publisher ms-spd ms-infopath',
    // Windows programs with known vulnerabilities, and network shares.
    'ms-msdt search-ms search ms-officecmd ms-cxh ms-cxh-full ms-appinstaller smb',
  ].flatMap((schemes) => schemes.split(' ')),
);

export function classifyExternalUrl(url: unknown, policy: ExternalUrlPolicy): 'allow' | 'deny' {
  const parsed = parseUrl(url);
  if (!parsed) return 'deny';
  const scheme = schemeOf(parsed);
  // `C:\file` parses as a URL of scheme `c`.
  if (scheme.length === 1 || DENIED_EXTERNAL_SCHEMES.has(scheme)) return 'deny';
  if (policy === 'unconfirmed' && !UNCONFIRMED_ALLOWED_SCHEMES.has(scheme)) return 'deny';
  return 'allow';
}

/** Opens a URL with the system's program for it, if the policy allows that. Never rejects. */
export async function openExternalSafely(url: unknown, policy: ExternalUrlPolicy): Promise<void> {
  const parsed = parseUrl(url);
  const scheme = parsed ? schemeOf(parsed) : '<invalid>';
  if (!parsed || classifyExternalUrl(url, policy) === 'deny') {
    console.warn(`[externalUrl] Blocked external URL with scheme "${scheme}"`);
    return;
  }
  try {
    await shell.openExternal(parsed.href);
  } catch (error) {
    // The message can contain the URL.
    const type = error instanceof Error ? error.name : typeof error;
    console.warn(`[externalUrl] Failed to open external URL with scheme "${scheme}" (${type})`);
  }
}

export function isSameOrigin(target: string, current: string): boolean {
  const origin = URL.parse(target)?.origin;
  return origin !== undefined && origin !== 'null' && origin === URL.parse(current)?.origin;
}

function parseUrl(url: unknown): URL | null {
  return typeof url === 'string' ? URL.parse(url) : null;
}

/** The URL's scheme, cut to 100 characters, as it is logged and a page may have invented it. */
const schemeOf = (url: URL) => url.protocol.slice(0, -1).slice(0, 100);
