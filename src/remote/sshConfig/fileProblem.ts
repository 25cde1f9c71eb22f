import { openConfigFile } from './configFile.ts';

/** What is wrong with a file's content, as the user reads it after the file's name. */
export interface ConfigFileProblem {
  what: string;
  why: string;
  fix: string;
}

const notConfig = (why: string): ConfigFileProblem => ({
  what: "isn't an SSH config file",
  why,
  fix: 'Choose a file of ssh settings, such as ~/.ssh/config.',
});
const unreadable = (why: string): ConfigFileProblem => ({
  what: "is saved in a way ssh can't read",
  why,
  fix: 'Save it as UTF-8 without a byte-order mark.',
});

export const BINARY = notConfig("it's a binary file");
export const KEY = notConfig('it holds a key or certificate');
export const PUBLIC_KEYS = notConfig(
  'it holds SSH public keys, like a .pub or authorized_keys file',
);
export const HOST_KEYS = notConfig('it lists SSH host keys, like known_hosts');
export const BOM = unreadable('it starts with a byte-order mark');
export const UTF16 = unreadable("it's saved as UTF-16");

/** Bytes at the beginning of a file that are checked. */
const SNIFF_BYTES = 64 * 2 ** 10;

/** The first bytes of common binary files. */
const BINARY_MAGIC = [
  '4d5a', // Windows executable
  '7f454c46', // ELF
  ...['feedface', 'feedfacf', 'cefaedfe', 'cffaedfe', 'cafebabe'], // Mach-O
  '89504e47', // PNG
  'ffd8ff', // JPEG
  '47494638', // GIF
  '255044462d', // PDF
  '504b0304', // zip
  '1f8b', // gzip
  Buffer.from('SQLite format 3\0').toString('hex'),
];

const VENDOR = '@openssh\\.com';
const KEY_TYPES = [
  `(?:ssh-(?:rsa|dss|ed25519|ed448)|ecdsa-sha2-nistp\\d+)(?:-cert-v01${VENDOR})?`,
  `sk-(?:ssh-ed25519|ecdsa-sha2-nistp256)(?:-cert-v01)?${VENDOR}`,
];
/** A key's data begins with the length of its type, whose first bytes are always zero. */
const KEY_AND_BLOB = `(?:${KEY_TYPES.join('|')})[ \\t]+AAAA[A-Za-z\\d+/]`;
const KEY_OPTIONS = [
  ...['agent-forwarding', 'cert-authority', 'command', 'environment', 'expiry-time', 'from'],
  ...['no-agent-forwarding', 'no-port-forwarding', 'no-pty', 'no-touch-required', 'no-user-rc'],
  ...['no-x11-forwarding', 'permitlisten', 'permitopen', 'port-forwarding', 'principals', 'pty'],
  ...['restrict', 'tunnel', 'user-rc', 'verify-required', 'x11-forwarding'],
];
const KEY_OPTION = `(?:${KEY_OPTIONS.join('|')})(?:="(?:[^"\\\\]|\\\\.)*")?`;

/** Problems that the first line of content shows. The first pattern that matches counts. */
const LINE_KINDS: [pattern: RegExp, problem: ConfigFileProblem][] = [
  [/[\u0000-\u0008\u000e-\u001f\u007f]/, BINARY],
  [/^-{4,5} ?BEGIN [A-Z\d ]+-{4,5}$/, KEY],
  [/^PuTTY-User-Key-File-\d+: /, KEY],
  [new RegExp(`^${KEY_AND_BLOB}`), PUBLIC_KEYS],
  [new RegExp(`^${KEY_OPTION}(?:,${KEY_OPTION})*[ \\t]+${KEY_AND_BLOB}`, 'i'), PUBLIC_KEYS],
  [/^\|1\|/, HOST_KEYS],
  [new RegExp(`^(?:@(?:cert-authority|revoked)[ \\t]+)?[^ \\t]+[ \\t]+${KEY_AND_BLOB}`), HOST_KEYS],
];

export const describeSshConfigProblem = (file: string, { what, why, fix }: ConfigFileProblem) =>
  `${file} ${what}: ${why}. ${fix}`;

/** What is wrong with a file's content. Undefined also if the file can't be read, which callers report themselves. */
export async function sshConfigFileProblem(path: string): Promise<ConfigFileProblem | undefined> {
  try {
    await using file = await openConfigFile(path);
    const start = Buffer.alloc(SNIFF_BYTES);
    const { bytesRead } = await file.read(start, 0, SNIFF_BYTES, 0);
    return sshConfigProblemOfBytes(start.subarray(0, bytesRead));
  } catch {
    return undefined;
  }
}

export function sshConfigProblemOfBytes(bytes: Buffer): ConfigFileProblem | undefined {
  if (isUtf16(bytes)) return UTF16;
  const start = bytes.subarray(0, 16).toString('hex');
  if (BINARY_MAGIC.some((magic) => start.startsWith(magic))) return BINARY;
  return sshConfigProblemOfText(bytes.toString());
}

export function sshConfigProblemOfText(text: string): ConfigFileProblem | undefined {
  if (text.startsWith('\uFEFF')) return BOM;
  for (const line of text.split('\n')) {
    // ssh ignores the rest of a line after a NUL.
    const content = (line.split('\0', 1)[0] ?? '').trim();
    if (!content || content.startsWith('#')) continue;
    return LINE_KINDS.find(([pattern]) => pattern.test(content))?.[1];
  }
  return undefined;
}

/** Tells UTF-16 by its byte-order mark or by a zero in every other byte. PowerShell writes such files. */
function isUtf16(bytes: Buffer): boolean {
  const mark = bytes.subarray(0, 2).toString('hex');
  if (mark === 'fffe' || mark === 'feff') return true;
  const pairs = bytes.subarray(0, Math.min(bytes.length & ~1, 64));
  const zeros = Array.from(pairs, (byte) => (byte === 0 ? '0' : 'x')).join('');
  return /^(?:(?:x0){2,}|(?:0x){2,})$/.test(zeros);
}
