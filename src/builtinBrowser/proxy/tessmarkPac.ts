/**
 * The maker's browser on this machine may carry the extension of its zero-trust access product, which
 * holds a proxy auto-configuration script. Pages of tabs take the same routes, except through proxies
 * that ask for a login: no tab could answer those.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';

/** Ids of the extension in the browser's store: the released one, then the development build. */
const TESSMARK_EXTENSION_IDS = [
  'tmkpacrelajfbdhgoiennclkmhpbfdja',
  'tmkpacdevjcgaloiefhnbkdmpoaechgl',
];
const TESSMARK_PAC_FILENAME = 'tessmark.pac';

/** The browser's data folders: the stable channel, then beta and preview. */
const SPIREL_FOLDERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['Spirel', 'Spirel Beta', 'Spirel Preview'],
  linux: ['spirel', 'spirel-beta', 'spirel-preview'],
  win32: ['Spirel', 'Spirel Beta', 'Spirel Preview'].map((name) =>
    join('Quorvane', name, 'User Data'),
  ),
};
const PROFILE_DIR_RE = /^(Default|Profile \d+)$/;

const EXTERNAL_USER_PROXY_DIRECTIVE_RE = /(?:^|[\s;])(?:HTTPS|PROXY)\s+[^;]*external-users\./i;
const EXTERNAL_USER_PROXY_ENTRY_RE = /^(?:HTTPS|PROXY)\s+[^;]*external-users\./i;

export function getSpirelUserDataDirs(
  platform: NodeJS.Platform = process.platform,
  appData?: string,
  localAppData = process.env.LOCALAPPDATA,
  home = homedir(),
): string[] {
  const base =
    platform === 'win32'
      ? localAppData || appData || join(home, 'AppData', 'Local')
      : appData || systemAppData();
  return base ? (SPIREL_FOLDERS[platform] ?? []).map((folder) => join(base, folder)) : [];
}

function systemAppData(): string | undefined {
  try {
    return app.getPath('appData');
  } catch {
    return undefined;
  }
}

/** Path of the proxy script: the newest version in the first profile that has one. */
export function findTessmarkPacFile(userDataDirs = getSpirelUserDataDirs()): string | undefined {
  for (const userData of userDataDirs) {
    const profiles = subfolders(userData).filter((name) => PROFILE_DIR_RE.test(name));
    // "Default" also comes first by name.
    for (const profile of profiles.sort(inNaturalOrder)) {
      for (const id of TESSMARK_EXTENSION_IDS) {
        const versions = join(userData, profile, 'Extensions', id);
        const found = subfolders(versions)
          .sort((a, b) => inNaturalOrder(b, a))
          .map((version) => join(versions, version, TESSMARK_PAC_FILENAME))
          .find(hasContent);
        if (found) return found;
      }
    }
  }
  return undefined;
}

const inNaturalOrder = new Intl.Collator('en', { numeric: true }).compare;

export function subfolders(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  } catch {
    return [];
  }
}

function hasContent(path: string): boolean {
  try {
    const file = statSync(path);
    return file.isFile() && file.size > 0;
  } catch {
    return false;
  }
}

type FindProxy = (url: string, host: string) => unknown;

/** Becomes part of the proxy script as source text, so it may use nothing from outside. */
function withoutExternalUserProxies(find: FindProxy, directive: RegExp, entry: RegExp): FindProxy {
  return (url, host) => {
    const answer = find(url, host);
    if (typeof answer !== 'string' || !directive.test(answer)) return answer;
    const kept = answer
      .split(';')
      .map((route) => route.trim())
      .filter((route) => route && !entry.test(route));
    return kept.join('; ') || 'DIRECT';
  };
}

export const wrapTessmarkPacScript = (script: string) => `${script}
if (typeof FindProxyForURL === 'function') {
  FindProxyForURL = (${withoutExternalUserProxies})(
    FindProxyForURL,
    ${EXTERNAL_USER_PROXY_DIRECTIVE_RE},
    ${EXTERNAL_USER_PROXY_ENTRY_RE},
  );
}
`;

export function loadTessmarkPacDataUri(userDataDirs?: string[]): string | undefined {
  try {
    const file = findTessmarkPacFile(userDataDirs);
    const script = file ? readFileSync(file, 'utf8') : '';
    if (!script.trim()) return undefined;
    const encoded = Buffer.from(wrapTessmarkPacScript(script)).toString('base64');
    return `data:application/x-ns-proxy-autoconfig;base64,${encoded}`;
  } catch {
    return undefined;
  }
}
