/** Files that an agent may never download, and files that the application never opens itself. */
import { win32 } from 'node:path';

/** Extensions of files that run, install or lead to something when they are opened. */
const EXECUTABLE_DOWNLOAD_EXTENSIONS = extensions(
  'app appimage applescript appx bash bat chm cmd com command cpl csh desktop dmg exe hta img iso',
  'jar js jse ksh lnk mpkg msc msi msix pif pkg ps1 psm1 reg run scpt scr sh terminal tool url vbe',
  'vbs vhd vhdx webloc workflow wsf wsh zsh',
);
/** Extensions of further native code, packages and scripts, which agents may not download. */
const AGENT_BLOCKED_EXTRA_EXTENSIONS = extensions(
  'apk application appref-ms cjs crx deb dll dylib gadget inf ipa jnlp mjs msp pl ps1xml psd1 py rb',
  'rpm scf so vb wasm ws xpi',
);
/** Extensions of markup that runs scripts when it is opened from disk. */
const ACTIVE_HTML_DOWNLOAD_EXTENSIONS = extensions(
  'htc htm html mht mhtml shtml svg svgz xht xhtml xml xsl xslt',
);
const AGENT_BLOCKED_EXTENSIONS = EXECUTABLE_DOWNLOAD_EXTENSIONS.union(
  AGENT_BLOCKED_EXTRA_EXTENSIONS,
).union(ACTIVE_HTML_DOWNLOAD_EXTENSIONS);

const AGENT_BLOCKED_DOWNLOAD_MIME_TYPES: ReadonlySet<string> = new Set([
  ...mimeTypes('application', [
    'ecmascript hta java-archive javascript vnd.apple.installer+xml vnd.debian.binary-package',
    'vnd.microsoft.portable-executable wasm x-apple-diskimage x-bat x-csh x-debian-package',
    'x-dosexec x-elf x-executable x-java-jnlp-file x-javascript x-mach-binary x-mimearchive',
    'x-ms-application x-ms-dos-executable x-ms-installer x-ms-shortcut x-msdos-program',
    'x-msdownload x-msi x-perl x-redhat-package-manager x-rpm x-ruby x-sh x-sharedlib',
    'x-shellscript x-xpinstall xhtml+xml xml xslt+xml',
  ]),
  ...mimeTypes('text', ['ecmascript html javascript x-python x-sh x-shellscript xml']),
  ...['image/svg+xml', 'message/rfc822', 'multipart/related'],
]);
/** MIME types of packages of apps and browser extensions, for any system or browser. */
const PACKAGE_MIME_TYPE = /^application\/(vnd\.[\w-]+\.package-archive|x-[\w-]+-extension)$/;

/** Whether agents may not download the file, judged by its extension and by the MIME type that the server gave. */
export function isBlockedAgentDownloadFormat(nameOrPath: string, mimeType = ''): boolean {
  if (AGENT_BLOCKED_EXTENSIONS.has(extensionOf(nameOrPath))) return true;
  const type = mimeType.split(';', 1)[0]?.trim().toLowerCase() ?? '';
  return AGENT_BLOCKED_DOWNLOAD_MIME_TYPES.has(type) || PACKAGE_MIME_TYPE.test(type);
}

/** Whether opening the file may run something. It is then shown in its folder instead. */
export const isExecutableDownloadPath = (path: string): boolean =>
  EXECUTABLE_DOWNLOAD_EXTENSIONS.has(extensionOf(path));

/** The extension as Windows sees it: without dots and blanks at the end, and with both path separators. */
const extensionOf = (path: string) =>
  win32.extname(path.replace(/(?<![.\s])[.\s]+$/, '')).toLowerCase();

function extensions(...lines: string[]): ReadonlySet<string> {
  return new Set(lines.flatMap((line) => line.split(' ')).map((name) => `.${name}`));
}

function mimeTypes(group: string, lines: string[]): string[] {
  return lines.flatMap((line) => line.split(' ')).map((name) => `${group}/${name}`);
}
