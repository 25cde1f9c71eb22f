import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildControlSshArgs, resolveSshBinary } from './sshArgs.ts';

test("settings that the connection needs win over the user's configuration", (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ssh-args-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const configFile = join(dir, 'config');
  writeFileSync(
    configFile,
    `Host *
      ForwardAgent yes
      ForwardX11 yes
      ControlMaster auto
      ControlPath /tmp/shared
      RemoteCommand tmux
      LogLevel QUIET
      BatchMode no
      ConnectTimeout 1
      ServerAliveInterval 0
      Port 7`,
  );
  const settingsOf = (options: Partial<Parameters<typeof buildControlSshArgs>[0]> = {}) => {
    const destination = 'ssh://ann%40corp@[::1]:2222';
    const args = buildControlSshArgs({ destination, socksPort: 1080, configFile, ...options });
    const dump = execFileSync('ssh', ['-G', ...args], { encoding: 'utf8' });
    return new Set(dump.split('\n'));
  };
  const settings = settingsOf();
  for (const expected of [
    ...['user ann@corp', 'hostname ::1', 'port 2222', 'dynamicforward [127.0.0.1]:1080'],
    ...['forwardagent no', 'forwardx11 no', 'controlmaster false', 'loglevel INFO'],
    ...['batchmode yes', 'connecttimeout 15', 'serveraliveinterval 15'],
    ...['exitonforwardfailure yes', 'requesttty false'],
  ]) {
    assert.ok(settings.has(expected), expected);
  }
  const asking = settingsOf({
    batchMode: false,
    connectTimeout: false,
    exitOnForwardFailure: false,
  });
  for (const expected of ['batchmode no', 'connecttimeout 1', 'exitonforwardfailure no']) {
    assert.ok(asking.has(expected), expected);
  }
});

test('invalid options never reach ssh', () => {
  const destination = 'devbox';
  for (const socksPort of [0, 65536, 1.5]) {
    const message = `Invalid SOCKS port: ${socksPort}`;
    assert.throws(() => buildControlSshArgs({ destination, socksPort }), {
      name: 'RangeError',
      message,
    });
  }
  for (const configFile of ['config', '/a\nb', '']) {
    const options = { destination, socksPort: 1080, configFile };
    assert.throws(() => buildControlSshArgs(options), { message: 'Invalid SSH config file.' });
  }
  assert.equal(resolveSshBinary({ VELMORA_SSH_BIN: '' }), 'ssh');
  assert.equal(resolveSshBinary({ VELMORA_SSH_BIN: '/opt/ssh' }), '/opt/ssh');
});
