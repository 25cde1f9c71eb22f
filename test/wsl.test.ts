import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { Hub, type HubOptions } from './hub.ts';

const standins = join(import.meta.dirname, '../standins');
const tool = join(standins, 'wsl/System32/wsl.exe');

/**
 * Sets up a Windows computer with one WSL distribution, which has no server yet. `onInstall` is shell code that runs
 * before `wsl.exe` when the application installs the server.
 */
function windowsMachine(t: TestContext, onInstall = '') {
  const dir = mkdtempSync(join(tmpdir(), 'hub-wsl-'));
  t.after(() => rmSync(dir, { recursive: true, force: true, maxRetries: 5 }));
  const inDir = (name: string) => join(dir, name);
  const executable = (name: string, script: string) =>
    writeFileSync(inDir(name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  for (const folder of ['System32', 'home', 'data']) mkdirSync(inDir(folder));
  // A call whose arguments mention `sha256sum` counts as the installation, and `onInstall` is put
  // directly before the tool. It must therefore end so that a command can follow, as with `;` or
  // `|`. Other calls go straight to the tool.
  executable(
    'System32/wsl.exe',
    `case "$*" in *sha256sum*) ${onInstall} "${tool}" "$@";; *) exec "${tool}" "$@";; esac`,
  );
  executable('server', `exec "${standins}/languageServer/quorvane-ls" "$@"`);
  const stateFile = inDir('data/wsl_state.json');
  return {
    dir,
    home: inDir('home'),
    // Throws if the directory does not exist, so an empty list means that it was created but holds
    // nothing.
    installed: () => readdirSync(inDir('home/.quorvane-server/bin/1.0.0')),
    choose: (distro: string) => writeFileSync(stateFile, JSON.stringify({ distro })),
    chosen: () => JSON.parse(readFileSync(stateFile, 'utf8')).distro,
    start({ env, args }: HubOptions = {}): Hub {
      // `SystemRoot` points to the directory with the wrapped `wsl.exe`. The test's own `env`
      // comes last and so wins over these defaults.
      const hub = new Hub({
        userData: inDir('data'),
        settings: { platform: 'win32' },
        args,
        env: {
          SystemRoot: dir,
          HUB_STANDIN_WSL_HOME: inDir('home'),
          VELMORA_WSL_LS_PATH: inDir('server'),
          ...env,
        },
      });
      t.after(() => hub.process.kill());
      return hub;
    },
  };
}

/**
 * With this path no local server can be found, so a Hub that comes up all the same must be using
 * the one in the distribution.
 */
const NO_LOCAL_SERVER = { PARLUNE_LANGUAGE_SERVER_BIN: '/none' };

test('the server is installed in the chosen distribution and runs there', async (t) => {
  // The installation loops for as long as the file `brake` exists, which holds the splash still
  // while its text is checked.
  const machine = windowsMachine(t, 'while [ -e "$SystemRoot/brake" ]; do sleep 0.05; done;');
  const brake = join(machine.dir, 'brake');
  writeFileSync(brake, '');
  machine.choose('Ubuntu');
  const hub = machine.start({ env: NO_LOCAL_SERVER });
  await hub.until('the splash', async () => (await hub.ask('windows'))[0]?.visible);
  const [splash] = await hub.ask('pages');
  await hub.until('the status', async () =>
    /^\s*Setting up WSL: Ubuntu\s+Installing into Ubuntu…\s*$/.test(
      await hub.evaluate(splash?.id ?? 0, 'document.body.innerText'),
    ),
  );
  // Lets the installation go on; the main page cannot appear before this.
  rmSync(brake);

  const page = await hub.page();
  assert.deepEqual(machine.installed(), ['language_server']);
  const [begun] = hub.serverEvents();
  // The home directory of the distribution shows that the server was started through WSL.
  assert.equal(begun?.event === 'start' && begun.env.HOME, machine.home);
  await hub.until('the end of the splash', async () => (await hub.ask('windows')).length === 1);
  const titles = (await hub.ask('windows')).map(({ title }) => title);
  assert.deepEqual(titles, ['Quorvane (WSL: Ubuntu)']);
  assert.deepEqual(await hub.evaluate(page, 'wsl.getState()'), {
    available: true,
    activeDistro: 'Ubuntu',
    distros: [{ name: 'Ubuntu', isDefault: true }],
  });
  // The file URL must be decoded and turned into a Windows network path: `%20` becomes a space,
  // and `/home/me` goes below the share of the distribution.
  await hub.evaluate(page, 'electronNative.revealInFilePicker("file:///home/me/a%20b")');
  assert.equal((await hub.ask('opened'))[0]?.target, '\\\\wsl.localhost\\Ubuntu\\home\\me\\a b');

  // The tray has four items without the two ways out of WSL, so more than four means that they
  // have been added.
  const trayItems = await hub.until('the ways out of WSL', async () => {
    const labels = (await hub.ask('tray')).items.map(({ label }) => label);
    return labels.length > 4 ? labels : undefined;
  });
  const ways = ['Connect to WSL', 'Reopen Locally'];
  assert.deepEqual(trayItems.slice(2), [...ways, 'Open Quorvane', 'Quit']);
  // The server runs in this distribution already, so nothing happens.
  await hub.ask('chooseMenuItem', 'Ubuntu');
  const fileMenu = (await hub.ask('menu'))?.[0]?.submenu ?? [];
  assert.deepEqual(
    fileMenu.map(({ label }) => label),
    ['New Window', ...ways, 'Quit'],
  );
  assert.equal(fileMenu[1]?.submenu?.[0]?.checked, true);

  // The Hub may end before it answers, so the call is not awaited and its failure is ignored;
  // otherwise the rejection would fail the test.
  hub.ask('chooseTrayItem', 'Reopen Locally').catch(() => {});
  assert.equal(await hub.ended(), 0);
  assert.equal(machine.chosen(), '');
  assert.ok(hub.relaunchArgs && !hub.relaunchArgs.some((arg) => arg.includes('wsl-distro')));
  // The server must be ended by closing its input, which lets it finish by itself, and not by a
  // signal.
  const events = hub.serverEvents().map(({ event }) => event);
  assert.ok(events.includes('stdinEnd') && !events.includes('signal'));
});

test('an incomplete installation is reported and removed, and the next start runs outside WSL', async (t) => {
  // Lets just the first 9 bytes of the server through to the tool, so the installed file is
  // incomplete.
  const machine = windowsMachine(t, 'head -c 9 |');
  machine.choose('Ubuntu');
  const hub = machine.start();
  await hub.ended();
  // The default makes a missing error box fail at the comparison of titles instead of in the
  // destructuring.
  const [{ title, content } = { title: '', content: '' }] = hub.errorBoxes;
  assert.equal(title, 'WSL setup failed');
  assert.match(content, /^Failed to install the server into WSL distro "Ubuntu":\nWSL install fa/);
  assert.deepEqual(machine.installed(), []);
  // The choice is cleared, so that the next start does not run into the same failure.
  assert.equal(machine.chosen(), '');
});

test('if its distribution is gone, the Hub runs outside WSL, and can restart in another one', async (t) => {
  const machine = windowsMachine(t);
  // Of these switches just `--other` may survive the restart below. Both that begin with
  // `--wsl-distro` are dropped, and one for the new distribution is added at the end.
  const hub = machine.start({ args: ['--wsl-distro=Gone', '--wsl-distro-x', '--other'] });
  const page = await hub.page();
  const [box] = await hub.ask('boxes');
  assert.equal(box?.message, 'The WSL distro "Gone" is no longer installed.');
  await hub.ask('answerBox', 'OK');
  assert.equal((await hub.ask('windows'))[0]?.title, 'Quorvane');
  assert.equal(machine.chosen(), '');
  await hub.evaluate(page, 'nativeNotifications.send({ title: "Done", body: "" })');
  assert.equal((await hub.ask('notifications'))[0]?.title, 'Done');

  // The restart can cut off the answer to this call, so its failure is ignored and the end of the
  // Hub is awaited instead.
  hub.evaluate(page, 'wsl.connect("Ubuntu")').catch(() => {});
  await hub.ended();
  assert.deepEqual(hub.relaunchArgs?.slice(2), ['--other', '--wsl-distro=Ubuntu']);
  assert.equal(machine.chosen(), 'Ubuntu');
});

test('if its distribution is gone, a missing local server is reported', async (t) => {
  const machine = windowsMachine(t);
  // Here the environment names the missing distribution. The Hub falls back to a local server,
  // which does not exist either.
  const hub = machine.start({ env: { ...NO_LOCAL_SERVER, VELMORA_WSL_DISTRO: 'Gone' } });
  // The box about the distribution is still open.
  await assert.rejects(hub.ended(), /Left behind: open box "The WSL distro "Gone"/);
  assert.deepEqual(
    hub.errorBoxes.map(({ title }) => title),
    ['Binary not found'],
  );
});
