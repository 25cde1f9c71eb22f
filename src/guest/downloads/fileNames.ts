/** Makes safe file names from those that pages and servers suggest. */
import { truncateUtf8, utf8Length } from '../../util/utf8.ts';

/** Length of a download's file name, in UTF-16 units. */
const MAX_DOWNLOAD_FILENAME_LENGTH = 128;
/** Length of a download's file name in UTF-8. Most file systems take 255 bytes. */
const MAX_DOWNLOAD_FILENAME_BYTES = 240;
const DEFAULT_DOWNLOAD_FILENAME = 'download.bin';

/** Names that stand for devices on Windows, whatever follows their first dot. */
const WINDOWS_RESERVED_STEM_RE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])$/i;
/** A file extension, which stays when a long name is cut. */
const SAFE_EXTENSION_RE = /\.[a-z0-9]{1,16}$/i;

/** How the file names of agents' downloads, or of the user's, are written. */
interface NameStyle {
  /** Characters removed from both ends of a name. */
  ends: RegExp;
  number(count: number): string;
}

/** The language server sanitises these names too, and must find nothing to change. */
const AGENT_STYLE: NameStyle = {
  ends: /^[._-]+|(?<![._-])[._-]+$/g,
  number: (count) => `_${count}`,
};
const HUMAN_STYLE: NameStyle = {
  ends: /^[.\s]+|(?<![.\s])[.\s]+$/g,
  number: (count) => ` (${count})`,
};

/** A file name for an agent's download: ASCII letters, digits, ".", "_" and "-". */
export function sanitizeDownloadFilename(rawName: string): string {
  return finishName(baseName(rawName).replace(/[^\w.-]+/g, '_'), AGENT_STYLE);
}

/** A file name for the user's own download: in any script, but without misleading characters. */
export function sanitizeHumanDownloadFilename(rawName: string): string {
  const name = baseName(rawName)
    // Control characters, and those that turn the direction of writing: "exe.pdf" may be "fdp.exe".
    .replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu, '')
    .replace(/[<>:"/\\|?*]+/g, '_')
    .replace(/\s+/g, ' ');
  return finishName(name, HUMAN_STYLE);
}

/** The sanitised name with a number, for when a file of that name exists. */
export function buildCollisionFilename(
  name: string,
  count: number,
  isAgentDownload: boolean,
): string {
  const style = isAgentDownload ? AGENT_STYLE : HUMAN_STYLE;
  const [stem, extension] = splitExtension(name);
  const ending = style.number(count) + extension;
  return (cutStem(stem, ending).replace(style.ends, '') || 'dl') + ending;
}

/** The text cut to a number of UTF-16 units, without half a character at its end. */
function sliceUtf16Safe(text: string, limit: number): string {
  if (text.length <= limit) return text;
  return text.slice(0, Math.max(0, limit)).replace(/[\ud800-\udbff]$/, '');
}

const baseName = (rawName: string) => rawName.trim().split(/[/\\]/).at(-1) as string;

function finishName(text: string, { ends }: NameStyle): string {
  const name = guardDeviceName(text.replace(ends, ''));
  if (!name) return DEFAULT_DOWNLOAD_FILENAME;
  if (cutStem(name, '') === name) return name;
  const [longStem, extension] = splitExtension(name);
  const cut = (stem: string) => cutStem(stem, extension).replace(ends, '');
  // What is left may be a device's name only now.
  const stem = cut(guardDeviceName(cut(longStem)));
  return stem ? stem + extension : DEFAULT_DOWNLOAD_FILENAME;
}

function guardDeviceName(name: string): string {
  const stem = name.split('.', 1)[0] as string;
  return WINDOWS_RESERVED_STEM_RE.test(stem.trim()) ? `dl_${name}` : name;
}

function splitExtension(name: string): [stem: string, extension: string] {
  const extension = SAFE_EXTENSION_RE.exec(name)?.[0] ?? '';
  return [name.slice(0, name.length - extension.length), extension];
}

/** As much of the stem as leaves room for the ending. */
function cutStem(stem: string, ending: string): string {
  const text = sliceUtf16Safe(stem, MAX_DOWNLOAD_FILENAME_LENGTH - ending.length);
  return truncateUtf8(text, MAX_DOWNLOAD_FILENAME_BYTES - utf8Length(ending));
}
