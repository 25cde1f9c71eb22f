import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { RemoteError } from '../errors/remoteError.ts';
import { readSshConfigFile, resolveSshConfigFile } from './chosenFile.ts';
import {
  BINARY,
  BOM,
  HOST_KEYS,
  KEY,
  PUBLIC_KEYS,
  sshConfigProblemOfBytes,
  UTF16,
} from './fileProblem.ts';

let home: string;
let file: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'ssh-chosen-'));
  file = join(home, 'chosen');
  mkdirSync(join(home, '.ssh'));
  writeFileSync(join(home, '.ssh', 'config'), '', { mode: 0o666 });
  writeFileSync(file, 'Host a', { mode: 0o644 });
});
afterEach(() => rmSync(home, { recursive: true }));

const refusal = (message: string) =>
  new RemoteError('INVALID_DESTINATION', `The SSH config file ${message}`, {
    explainsItself: true,
  });

test('a chosen file is resolved to its real path, unless it is ~/.ssh/config', async () => {
  symlinkSync(file, join(home, 'link'));
  assert.equal(await resolveSshConfigFile(join(home, 'link'), home), file);
  symlinkSync(join(home, '.ssh', 'config'), join(home, 'usual'));
  assert.equal(await resolveSshConfigFile(join(home, 'usual'), home), undefined);
});

test('unsafe and unfit files are refused', async () => {
  const others = `${file} can be changed by others: it must be yours or root's, and not group- or world-writable.`;
  await assert.rejects(resolveSshConfigFile('/a\nb'), refusal('must be a path on one line.'));
  await assert.rejects(resolveSshConfigFile('a/b'), refusal('must be an absolute path (got a/b).'));
  await assert.rejects(
    resolveSshConfigFile('\\\\server\\share\\config', home, 'win32'),
    refusal("must be on one of this computer's drives (got \\\\server\\share\\config)."),
  );
  await assert.rejects(
    resolveSshConfigFile('/nowhere/config', home),
    refusal("/nowhere/config doesn't exist or can't be read."),
  );
  await assert.rejects(resolveSshConfigFile(home, home), refusal(`${home} isn't a file.`));
  chmodSync(file, 0o664);
  await assert.rejects(resolveSshConfigFile(file, home), refusal(others));
  writeFileSync(file, 'github.com ssh-rsa AAAAB3');
  chmodSync(file, 0o644);
  await assert.rejects(resolveSshConfigFile(file, home), (error: RemoteError) => {
    assert.equal(error.code, 'SSH_CONFIG_INVALID');
    assert.equal(
      error.message,
      `${file} isn't an SSH config file: it lists SSH host keys, like known_hosts. Choose a file of ssh settings, such as ~/.ssh/config.`,
    );
    return error.explainsItself;
  });
});

test("another user's file is refused", { skip: process.getuid?.() !== 0 }, async () => {
  chownSync(file, 12345, 12345);
  await assert.rejects(resolveSshConfigFile(file, home), /can be changed by others/);
});

test('a file that has changed since it was chosen is checked again', async () => {
  assert.equal(String(await readSshConfigFile(file)), 'Host a');
  writeFileSync(file, '#'.repeat(4 * 2 ** 20 + 1));
  await assert.rejects(readSshConfigFile(file), refusal(`${file} is over 4 MiB.`));
  rmSync(file);
  symlinkSync('/etc/passwd', file);
  await assert.rejects(
    readSshConfigFile(file),
    refusal(`${file} is now a link: choose the file again.`),
  );
  rmSync(file);
  execFileSync('mkfifo', [file]);
  await assert.rejects(readSshConfigFile(file), refusal(`${file} isn't a file.`));
});

const KEY_TEXT = 'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5';
const contents: [content: string | Buffer, problem: unknown][] = [
  ['# a comment\n\nHost a\nssh-rsa AAAAB3', undefined],
  ['', undefined],
  ['\uFEFFHost a', BOM],
  [Buffer.from('Host a', 'utf16le'), UTF16],
  [Buffer.from('Host a', 'utf16le').swap16(), UTF16],
  [Buffer.from('fffe48', 'hex'), UTF16],
  [Buffer.from('480000', 'hex'), undefined],
  [Buffer.from('7f454c460201', 'hex'), BINARY],
  ['Host a\u0001', BINARY],
  ['Host a\0\u0001', undefined],
  ['\n-----BEGIN OPENSSH PRIVATE KEY-----\nb3Bl', KEY],
  ['---- BEGIN SSH2 PUBLIC KEY ----', KEY],
  [`# mine\r\n${KEY_TEXT} me@home`, PUBLIC_KEYS],
  ['sk-ssh-ed25519@openssh.com AAAAG', PUBLIC_KEYS],
  [`restrict,command="echo \\"hi, you\\"" ${KEY_TEXT}`, PUBLIC_KEYS],
  ['|1|c2FsdA==|aGFzaA== ssh-rsa AAAAB3', HOST_KEYS],
  [`@revoked *.corp,10.0.0.1 ${KEY_TEXT}`, HOST_KEYS],
];

test('the user reads what kind of file was chosen by mistake', () => {
  for (const [content, problem] of contents) {
    assert.equal(sshConfigProblemOfBytes(Buffer.from(content as string)), problem, String(content));
  }
});
