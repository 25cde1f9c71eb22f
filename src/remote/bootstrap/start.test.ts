import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { describe, test } from 'node:test';
import type { ServerScript } from '../../../standins/languageServer/script.ts';
import { remoteServerProgram } from '../../../standins/remoteServer/program.ts';
import { BootstrapRun, TOKEN } from '../../../test/bootstrapRun.ts';
import { ON_LINUX, RemoteHome } from '../../../test/remoteHome.ts';
import { until } from '../../../test/until.ts';

const LOG = '.quorvane-hub-server/data/ls-2.0.log';

function startsOf(home: RemoteHome) {
  return home.events().flatMap((each) => (each.event === 'start' ? [each] : []));
}

describe('the login shell', ON_LINUX, () => {
  const awkward = `it's "two\\nlines" \\ $HOME !x`;
  const SHELLS: [shell: string, file: string, exports: string][] = [
    ['/bin/bash', '.bash_profile', `export FROM_SHELL='it'\\''s "two\\nlines" \\ $HOME !x'`],
    ['/bin/mksh', '.profile', `export FROM_SHELL='it'\\''s "two\\nlines" \\ $HOME !x'`],
    ['/bin/zsh', '.zprofile', `export FROM_SHELL='it'\\''s "two\\nlines" \\ $HOME !x'`],
    ['/bin/tcsh', '.login', `setenv FROM_SHELL 'it'\\''s "two\\nlines" \\ $HOME \\!x'`],
  ];
  for (const [shell, file, exports] of SHELLS) {
    test(`${shell} gives the server what it exports`, { skip: !existsSync(shell) }, async () => {
      using home = new RemoteHome();
      home.loginShell(shell, file, exports);
      home.env.SSH_AUTH_SOCK = home.env.DISPLAY = home.env.SSH_CLIENT = 'its own';
      await new BootstrapRun(home).next('ready');
      const { env } = startsOf(home)[0]!;
      assert.equal(env.FROM_SHELL, awkward);
      assert.equal(env.VELMORA_VSCODE_HOST, '1');
      const unwanted = ['SSH_AUTH_SOCK', 'DISPLAY', 'SSH_CLIENT', 'VELMORA_RESOLVING_ENVIRONMENT'];
      assert.deepEqual(
        unwanted.filter((name) => name in env),
        [],
      );
      assert.match(
        home.read(LOG),
        new RegExp(`with the environment of ${shell} -l.* variables: \\d+\\)`),
      );
    });
  }

  test('values keep their line breaks', async () => {
    using home = new RemoteHome();
    home.loginShell('/bin/bash', '.profile', "export FROM_SHELL='one\n\\two\n\nend'");
    await new BootstrapRun(home).next('ready');
    assert.equal(startsOf(home)[0]?.env.FROM_SHELL, 'one\n\\two\n\nend');
  });

  test('times out, and is killed with all processes that it has started', async () => {
    using home = new RemoteHome();
    home.loginShell('/bin/bash', '.profile', "trap '' HUP; setsid sleep 1000 & sleep 1001 & wait");
    const run = new BootstrapRun(home, { settings: { env_timeout: 1 } });
    await run.next('ready');
    const reason =
      "the SSH session's environment: /bin/bash -l -i gave none (no answer within 1 s)";
    assert.ok(home.read(LOG).includes(reason));
    await until('its child to end', () => !home.processes().some(({ args }) => args[1] === '1001'));
  });

  test('has its environment ignored if the server exits with it', async () => {
    using home = new RemoteHome();
    const { HUB_STANDIN_LS } = home.scripted({ exitAtStart: 3 });
    home.loginShell('/bin/bash', '.profile', `export HUB_STANDIN_LS='${HUB_STANDIN_LS}' ADDED=1`);
    await new BootstrapRun(home).next('ready');
    assert.deepEqual(
      startsOf(home).map(({ env }) => env.ADDED),
      ['1', undefined],
    );
    assert.ok(
      home.read(LOG).includes("(exit code 3) with the login shell's environment; starting"),
    );
  });
});

describe('the server', ON_LINUX, () => {
  test('of an older release gets its token as an argument', async () => {
    using home = new RemoteHome();
    const serverPath = remoteServerProgram({ isOld: true });
    const run = new BootstrapRun(home, { params: { serverPath } });
    assert.equal((await run.next('ready')).discovery.csrfToken, TOKEN);
    assert.deepEqual((await run.next('features')).features, []);
    const [start] = startsOf(home);
    assert.deepEqual(start?.args.slice(-2), ['--csrf_token', TOKEN]);
    assert.equal(start?.env.VELMORA_SERVER_CSRF_TOKEN, undefined);
  });

  test('that ignores the token in its environment is started again with an argument', async () => {
    using home = new RemoteHome({ ignoresToken: 'in environment' });
    const run = new BootstrapRun(home);
    assert.equal((await run.next('ready')).discovery.csrfToken, TOKEN);
    assert.equal(startsOf(home).length, 2);
    assert.ok(
      home.read(LOG).includes('did not take its token from its environment; starting it with'),
    );
  });

  test('doesn’t ignore Ctrl+C, nor do its terminals, whatever shell has started it', async () => {
    const shells = ['bash', 'dash', 'mksh'].filter((name) => existsSync(`/bin/${name}`));
    for (const [shell, hasOldEnv] of [...shells.map((name) => [name, false]), ['sh', true]]) {
      using home = new RemoteHome();
      home.write('node', '#!/bin/sh\ngrep SigIgn /proc/$$/status >~/ignored', 0o755);
      home.env.HUB_NODE = home.path('node');
      if (hasOldEnv) home.command('env', 'exit 125');
      await new BootstrapRun(home, { shell: [`${shell}`, '-s'] }).next('error');
      const [, ignored = ''] = home.read('ignored').split('\t');
      // The last hexadecimal digit contains the bits of SIGINT and SIGQUIT.
      assert.match(ignored, /[0189]\n$/, `${shell}, ${hasOldEnv}`);
    }
  });

  test('that needs no token starts without one', async () => {
    using home = new RemoteHome();
    const names = ['--workspace_id', 'vmr-hub-ssh', '--app_data_dir', 'quorvane'];
    const lsArgs = ['--persistent_mode', '--https_server_port', '0', ...names];
    await new BootstrapRun(home, { params: { lsArgs } }).next('ready');
    assert.equal(startsOf(home).length, 1);
  });

  test('that doesn’t start up is reported with the last line of its log, without tokens', async () => {
    const words = `${'x'.repeat(290)}${TOKEN} and more`;
    const cases: [script: ServerScript, message: string][] = [
      [{ ignoresToken: 'everywhere' }, 'the language server did not take its token'],
      [
        { exitAtStart: 5, firstWords: `${words}\n \n` },
        `the language server exited during startup (exit code 5): ${'x'.repeat(290)}<redacted>`,
      ],
      [{ exitAtStart: 127 }, 'the language server could not be run (exit code 127): (no output)'],
      [{ noPortLine: true }, 'the language server did not start within 2 s: (no output)'],
    ];
    for (const [script, message] of cases) {
      using home = new RemoteHome(script);
      const settings = script.noPortLine ? { start_timeout: 2 } : undefined;
      const run = new BootstrapRun(home, { settings });
      assert.deepEqual(await run.next('error'), {
        type: 'error',
        code: 'LS_START_FAILED',
        message,
      });
      assert.equal(await run.ended, 1);
    }
  });

  test('that doesn’t start up is killed with all its processes', async () => {
    using home = new RemoteHome({ noPortLine: true });
    home.write('node', `#!/bin/sh\nsleep 1002 &\nexec '${process.execPath}' "$@"\n`, 0o755);
    home.env.HUB_NODE = home.path('node');
    const run = new BootstrapRun(home, { settings: { start_timeout: 1 } });
    await run.next('error');
    await until('its child to end', () => !home.processes().some(({ args }) => args[1] === '1002'));
  });

  test('is replaced on request, but only if its process and version are the expected ones', async () => {
    using home = new RemoteHome();
    const old = new BootstrapRun(home, { params: { version: '1.0' } });
    const { pid } = (await old.next('ready')).discovery;
    const replace = (version: string) => ({
      params: { displace: { kind: 'replace', server: { version, pid } } } as const,
    });
    const other = new BootstrapRun(home, replace('0.9'));
    assert.equal((await other.next('ready')).discovery.pid, pid);
    const next = new BootstrapRun(home, replace('1.0'));
    assert.equal((await next.next('ready')).discovery.lsVersion, '2.0');
    assert.deepEqual(next.statuses, ['checking', 'replacing', 'starting']);
    await old.next('serverGone');
  });
});
