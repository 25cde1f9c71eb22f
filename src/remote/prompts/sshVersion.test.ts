/*
 * Puts a shell script named ssh first in the PATH and checks what is concluded from the version
 * that it prints.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { sshMarksHostPrompts } from './sshVersion.ts';

const directory = mkdtempSync(join(tmpdir(), 'ssh-version-'));
after(() => rmSync(directory, { recursive: true }));

function marks(script: string): Promise<boolean> {
  const ssh = join(directory, 'ssh');
  writeFileSync(ssh, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return sshMarksHostPrompts({ PATH: `${directory}:${process.env.PATH}` });
}

test('ssh marks the prompts of hosts since version 8.5', async () => {
  const versions = {
    'OpenSSH_8.4p1, OpenSSL 1.1': false,
    'OpenSSH_8.5p1': true,
    'OpenSSH_for_Windows_9.5p1': true,
    'OpenSSH_10.0p2': true,
    'Another client 9.9': false,
  };
  for (const [version, expected] of Object.entries(versions)) {
    // The version goes to stderr with a failing exit code, and must be read regardless. 10.0
    // checks that the major version is compared as a number.
    assert.equal(await marks(`echo '${version}' >&2; exit 1`), expected, version);
  }
  assert.equal(await sshMarksHostPrompts({ VELMORA_SSH_BIN: '/nowhere/ssh' }), false);
});

test('an ssh that never tells its version is given up', { timeout: 10_000 }, async () => {
  // With exec, the kill after 3 seconds hits the sleep itself and leaves no child behind.
  assert.equal(await marks('exec sleep 20'), false);
});
