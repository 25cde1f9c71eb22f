/** Which files an agent may never download, and which ones the application never opens itself. */
import { win32 } from 'node:path';

/** Run, install or lead elsewhere when opened. */
const EXECUTABLE_DOWNLOAD_EXTENSIONS = extensions(
  'app appimage applescript appx bash bat chm cmd com command cpl csh desktop dmg exe hta img iso',
  'jar js jse ksh lnk mpkg msc msi msix pif pkg ps1 psm1 reg run scpt scr sh terminal tool url vbe',
  'vbs vhd vhdx webloc workflow wsf wsh zsh',
);
/** Further native code, packages and scripts. */
const AGENT_BLOCKED_EXTRA_EXTENSIONS = extensions(
  'apk application appref-ms cjs crx deb dll dylib gadget inf ipa jnlp mjs msp pl ps1xml psd1 py rb',
  'rpm scf so vb wasm ws xpi',
);
/** Markup that runs script when it is opened from disk. */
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
/** Packages of apps and of browser extensions, whichever system or browser they are for. */
const PACKAGE_MIME_TYPE = /^application\/(vnd\.[\w-]+\.package-archive|x-[\w-]+-extension)$/;

/** Judges by the end of the name, or else by the type that the server gave. */
export function isBlockedAgentDownloadFormat(nameOrPath: string, mimeType = ''): boolean {
  if (AGENT_BLOCKED_EXTENSIONS.has(extensionOf(nameOrPath))) return true;
  const type = mimeType.split(';', 1)[0]?.trim().toLowerCase() ?? '';
  return AGENT_BLOCKED_DOWNLOAD_MIME_TYPES.has(type) || PACKAGE_MIME_TYPE.test(type);
}

/** Such a file is shown in its folder instead of being opened. */
export const isExecutableDownloadPath = (path: string): boolean =>
  EXECUTABLE_DOWNLOAD_EXTENSIONS.has(extensionOf(path));

/** Dots and blanks at the end are left out, as Windows does. Its rules know both separators. */
const extensionOf = (path: string) =>
  win32.extname(path.replace(/(?<![.\s])[.\s]+$/, '')).toLowerCase();

function extensions(...lines: string[]): ReadonlySet<string> {
  return new Set(lines.flatMap((line) => line.split(' ')).map((name) => `.${name}`));
}

function mimeTypes(group: string, lines: string[]): string[] {
  return lines.flatMap((line) => line.split(' ')).map((name) => `${group}/${name}`);
}
