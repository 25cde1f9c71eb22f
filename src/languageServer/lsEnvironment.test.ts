/*
 * Checks which source wins when the server's environment is put together, and how the `WSLENV`
 * list is extended. The first two tests write to `process.env` itself, because `lsEnvironment`
 * copies it first and lays the shell's variables and then the server's settings over it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { restoreEnvironment } from '../../test/environment.ts';
import { lsEnvironment } from './lsEnvironment.ts';
import { appendWslAuthEnvForwarding } from './wsl/authForwarding.ts';

restoreEnvironment();

const app = {
  version: '1',
  isPackaged: false,
  resourcesDir: '/resources',
  projectDir: '/project',
  userDataDir: '/user-data',
  appDataDirName: 'quorvane-dev',
  lsLogPath: '/log',
};
const options = { app, shellEnv: {}, csrfToken: 'admin', isWsl: false, platform: 'linux' } as const;

test("the login shell's variables override the application's, and the server's settings override both", () => {
  process.env.TAVEN_CONFIG_DIR = '/from-application';
  const shellEnv = { TAVEN_CONFIG_DIR: '/from-shell', VELMORA_SERVER_CSRF_TOKEN: 'stale' };
  const env = lsEnvironment({ ...options, shellEnv });
  assert.equal(env.TAVEN_CONFIG_DIR, '/from-shell');
  assert.equal(env.VELMORA_SERVER_CSRF_TOKEN, 'admin');
});

test('the server is told of a debugging port only if this run has one', () => {
  // Values inherited from the application must not reach the server, as they would describe a port
  // that isn't this run's.
  process.env.VMR_BROWSER_ACTIVE_PORT_FILE = '/inherited';
  process.env.VMR_BROWSER_WS_URL = 'ws://inherited';
  const without = lsEnvironment(options);
  // Tests for the keys themselves, since a key that is merely set to undefined would still be
  // found by `in`.
  assert.ok(!('VMR_BROWSER_ACTIVE_PORT_FILE' in without || 'VMR_BROWSER_WS_URL' in without));
  const withPort = lsEnvironment({ ...options, app: { ...app, activePortFile: '/port' } });
  assert.equal(withPort.VMR_BROWSER_ACTIVE_PORT_FILE, '/port');
});

test('the two authentication variables are added to those that WSL passes on', () => {
  const [token, required] = [
    'VELMORA_SERVER_CSRF_TOKEN/u',
    'VMR_REQUIRE_AUTHENTICATED_UI_BOOTSTRAP/u',
  ];
  // In order: no list yet; a key in other letter case, which is kept while blanks and empty
  // entries go; the same variable with another flag, which doesn't count as present; and both
  // entries there already, which leaves the text untouched, even its last colon.
  const cases: [NodeJS.ProcessEnv, NodeJS.ProcessEnv][] = [
    [{}, { WSLENV: `${token}:${required}` }],
    [{ WslEnv: ' A/p:: ' }, { WslEnv: `A/p:${token}:${required}` }],
    [
      { WSLENV: 'VELMORA_SERVER_CSRF_TOKEN/w' },
      { WSLENV: `VELMORA_SERVER_CSRF_TOKEN/w:${token}:${required}` },
    ],
    [{ WSLENV: `${required}:A:${token}:` }, { WSLENV: `${required}:A:${token}:` }],
  ];
  for (const [env, expected] of cases) {
    appendWslAuthEnvForwarding(env);
    // Comparing the whole object also rules out a second key beside `WslEnv`.
    assert.deepEqual(env, expected);
  }
});
