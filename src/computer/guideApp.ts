/** The path and the name by which macOS lists this application in its privacy settings. */
import { closeSync, openSync, readSync } from 'node:fs';
import { basename, join } from 'node:path';
import { visibleText } from '../util/invisible.ts';
import { truncateUtf8 } from '../util/utf8.ts';

const MAX_NAME_BYTES = 256;
const MAX_PLIST_BYTES = 2 ** 20;
const NAME_KEYS = ['CFBundleDisplayName', 'CFBundleName'];
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export interface GuideApp {
  bundlePath: string;
  name: string;
}

/** Nothing if the executable isn't in an application bundle: macOS lists only those. */
export function resolveGuideApp(executablePath: string): GuideApp | undefined {
  const bundlePath = bundlePathOf(executablePath);
  if (!bundlePath) return undefined;
  const given = bundleNameFromPlist(readPlist(join(bundlePath, 'Contents/Info.plist')));
  return { bundlePath, name: given || displaySafe(basename(bundlePath, '.app')) };
}

/** The outermost bundle around the file. */
export function bundlePathOf(path: string): string | undefined {
  const [root, ...parts] = path.split('/');
  const isPlain = root === '' && !path.includes('\0');
  if (!isPlain || parts.some((part) => ['', '.', '..'].includes(part))) return undefined;
  const index = parts.findIndex(
    (part, at) => /.\.app$/s.test(part) && parts[at + 1] === 'Contents',
  );
  return index < 0 ? undefined : `/${parts.slice(0, index + 1).join('/')}`;
}

/** The name in the text of an Info.plist. Empty if it has none, or if the file is binary. */
export function bundleNameFromPlist(plist: string): string {
  if (plist.startsWith('bplist')) return '';
  for (const key of NAME_KEYS) {
    const entry = new RegExp(`<key>\\s*${key}\\s*</key>\\s*<string>([^<]*)</string>`);
    const name = displaySafe(decodeXml(entry.exec(plist)?.[1] ?? ''));
    if (name) return name;
  }
  return '';
}

const decodeXml = (text: string): string =>
  text.replace(
    /&(?:(amp|lt|gt|quot|apos)|#(\d+)|#x([\da-fA-F]+));/g,
    (whole, entity, decimal, hex) => {
      if (entity) return ENTITIES[entity] ?? whole;
      const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    },
  );

const displaySafe = (text: string) => truncateUtf8(visibleText(text), MAX_NAME_BYTES);

function readPlist(path: string): string {
  try {
    const file = openSync(path, 'r');
    try {
      const start = Buffer.alloc(MAX_PLIST_BYTES);
      return start.toString('utf8', 0, readSync(file, start));
    } finally {
      closeSync(file);
    }
  } catch {
    return '';
  }
}
