/*
 * Runs the application against an SSH host and checks the limits on pages that come from that
 * host: what they may store, how often they may interrupt the user, and which boxes, links and
 * windows they can reach. The usual path is to connect, wait for the host's window to sign in, run
 * code inside its page with `evaluate`, and observe or answer the effects from outside with `ask`.
 * Calls that wait for a user's answer are started without awaiting them, since the test itself has
 * to give that answer. Each host is disposed by `await using`, and each application is ended by
 * the `quit` at the end of its test.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { COMMAND_PATH, type ServerCommand } from '../standins/languageServer/script.ts';
import { getFreeLoopbackPort } from './freePort.ts';
import { isMac } from './hub.ts';
import { ON_LINUX } from './remoteHome.ts';
import { AS_ROOT, SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

test("a host's page has a store of its own, and shares the app settings", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const hub = await SshHub.start();
  await hub.connect(host);
  const { page } = await hub.hostWindow(host);
  const local = await hub.page();
  // Both pages must listen before the update below, or its news could pass unheard. `void` keeps
  // the return value of `onChanged` from becoming the result of the evaluation.
  for (const each of [page, local]) {
    await hub.evaluate(
      each,
      'window.heard = [], void nativeStorage.onChanged((it) => heard.push(it))',
    );
  }
  // One key of each kind: `own` belongs to the page alone, `keepComputerAwake` is an app setting
  // that the page may change, and `autoCheckForUpdates` is one that it may not.
  const changes = { own: 'a', keepComputerAwake: 'true', autoCheckForUpdates: 'false' };
  await hub.evaluate(page, `nativeStorage.updateItems(${JSON.stringify(changes)})`);
  // Merges all changes heard so far into one object, in which a later value of a key replaces an
  // earlier one. Before any news it is empty.
  const heard = (each: number) => hub.evaluate<object>(each, 'Object.assign({}, ...heard)');
  // Three keys were sent, but only two are announced, because the change to `autoCheckForUpdates`
  // is dropped without an error.
  await hub.until('the news', async () => Object.keys(await heard(page)).length === 2);
  await hub.until('the local news', async () => 'keepComputerAwake' in (await heard(local)));
  // The local page also hears of what the application itself saves, such as the recent hosts.
  const shared = Object.entries(await heard(local)).filter(([key]) => key in changes);
  assert.deepEqual(
    [Object.fromEntries(shared), await heard(page)],
    [{ keepComputerAwake: 'true' }, { own: 'a', keepComputerAwake: 'true' }],
  );
  // If no file matches, the empty name makes the path below the directory itself, and reading that
  // fails the test. The file holds `own` only: the shared setting isn't copied into the host's
  // store.
  const [file = ''] = readdirSync(hub.userData).filter((name) => /^app_storage\.ssh-/.test(name));
  assert.deepEqual(JSON.parse(readFileSync(join(hub.userData, file), 'utf8')), { own: 'a' });

  const read = '(await nativeStorage.getItems())';
  // The page reads its own items and the app settings as one object. `autoCheckForUpdates` still
  // reads 'true' although the page wrote 'false'.
  assert.deepEqual(await hub.evaluate(page, `(async () => ${read})()`), {
    own: 'a',
    keepComputerAwake: 'true',
    runInBackground: String(isMac),
    autoCheckForUpdates: 'true',
  });
  // All 60 calls start at once. A fulfilled call has no `reason` and adds nothing to the list,
  // while a rejected one adds its message, so the length is the number of refusals.
  const refusals = await hub.evaluate<string[]>(
    page,
    `Promise.allSettled(Array.from({ length: 60 }, () => nativeStorage.getItems())).then((all) =>
      all.flatMap(({ reason }) => reason?.message ?? []))`,
  );
  // Both bounds matter: with 0 refusals there would be no limit, and with 60 the page couldn't
  // read its storage at all.
  assert.ok(refusals.length > 0 && refusals.length < 60, `${refusals.length}`);
  assert.match(refusals[0] ?? '', /Too many storage calls$/);
  await hub.quit();
});

test("a host's page can't flood the user", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const log = host.path('opened');
  const settings = host.path('gnome-control-center');
  // Each run of this script appends a single newline, so the length of the log is the number of
  // times the settings were opened. The host's directory comes first in PATH below, which makes
  // this script win over an installed program of the same name.
  writeFileSync(settings, `#!/bin/sh\necho >> '${log}'\n`, { mode: 0o755 });
  const hub = await SshHub.start({
    settings: { platform: 'linux' },
    env: { PATH: `${host.dir}:${process.env.PATH}` },
  });
  await hub.connect(host);
  const { page } = await hub.hostWindow(host);
  // Tries 15 times, which is more than the ten that may come through. `void` lets the evaluation
  // return at once, while the loop goes on in the page and waits wherever `code` awaits an answer.
  const flood = (code: string) =>
    hub.evaluate(page, `void (async () => { for (let i = 0; i < 15; i++) ${code} })()`);
  // Checks the limit from both sides. `answer` has to find and close something `times` times, and
  // after a pause of 500 ms it must find nothing more.
  const comes = async (times: number, what: string, answer: () => Promise<boolean>) => {
    for (let i = 1; i <= times; i++) await hub.until(`${what} ${i}`, answer);
    await sleep(500);
    assert.equal(await answer(), false, what);
  };
  // Returns a condition for `until`: it is true only if a box was open and has now been answered,
  // so each success stands for one box.
  const press = (button: string) => async () => {
    const isOpen = (await hub.ask('boxes')).length > 0;
    if (isOpen) await hub.ask('answerBox', button);
    return isOpen;
  };

  await flood('await sshRemote.stopServer()');
  await comes(10, 'question', press('Cancel'));
  await flood('await electronNative.showContextMenu([{ id: "a", label: "A" }])');
  await comes(10, 'menu', async () => {
    const isOpen = (await hub.ask('popup')) !== undefined;
    if (isOpen) await hub.ask('dismissPopup');
    return isOpen;
  });
  // Nothing is awaited here, so all 15 calls go out together. Their effect is counted in the log
  // further down, once the downloads are through.
  await flood('void nativeNotifications.openSystemPreferences()');
  // Chromium itself allows only ten downloads a second. Those during another one's dialog don't count.
  const download = "Object.assign(document.createElement('a'), { href: 'data:,', download: 'a' })";
  // A click every 110 ms makes about nine a second, which stays below Chromium's own limit, so the
  // limit under test is the one that stops the dialogs.
  await hub.evaluate(page, `void setInterval(() => ${download}.click(), 110)`);
  await comes(10, 'download', () => hub.ask('chooseFiles', []));
  // The wait ends at ten or more, and the exact comparison after it then catches an eleventh
  // start.
  await hub.until('the settings', () => existsSync(log) && readFileSync(log).length >= 10);
  assert.equal(readFileSync(log, 'utf8').length, 10);

  // A lost connection doesn't reset the page's limit.
  const link = 'electronNative.openExternal("https://docs.example/")';
  await hub.evaluate(page, `void setInterval(() => ${link})`);
  const links = async () => (await hub.ask('opened')).length;
  await hub.until('the links', async () => (await links()) === 10);
  // New connections have to be held before ssh is killed. Otherwise the window could reconnect
  // before the test has seen the page that says so.
  const answer = host.holdConnections();
  hub.signalSsh('SIGKILL');
  await hub.ownPage('Reconnecting to box');
  answer();
  assert.equal(await links(), 10);
  await hub.hostWindow(host);
  await hub.quit();
});

test("a host's page can't cover a question of the application", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const hub = await SshHub.start();
  await hub.connect(host);
  const { page, window } = await hub.hostWindow(host);
  const box = (text: string) =>
    hub.until(text, async () => {
      // This runs at every poll, so two boxes at once are noticed even while the expected text
      // hasn't come yet.
      const boxes = await hub.ask('boxes');
      assert.ok(boxes.length < 2, 'one box covers another');
      return boxes.find(({ message, detail }) => `${message} ${detail}`.includes(text));
    });
  await hub.evaluate(page, 'void sshRemote.stopServer()');
  await box('Stop the Quorvane server');
  // The page asks 'Go on?' again after each OK and stops at the first refusal. Then the answer to
  // 'Sure?' is shown as text, which lets the test read what `confirm` returned.
  const boxes = "while (confirm('Go on?')); alert(confirm('Sure?'))";
  // The timeout lets this evaluation finish before the first box blocks the page's script.
  await hub.evaluate(page, `void setTimeout(() => { ${boxes} })`);
  // The page's first box waits for the question to close.
  await sleep(200);
  let earlier = performance.now();
  let wasEarly = false;
  await hub.ask('answerBox', 'Cancel');
  await box('Go on?');
  // An OK that counts brings 'Go on?' back, and one that came too early acts as a refusal and
  // leads on to 'Sure?'. If the OK comes 200 ms after the previous answer, the loop should
  // therefore end; after 700 ms it may go round again.
  while ((await box('The page from box says:')).detail === 'Go on?') {
    assert.ok(!wasEarly, 'an early click counts as meant for the box before');
    // On a busy machine the click may come too late for that. Then the page asks again.
    const before = earlier;
    earlier = performance.now();
    await hub.ask('answerBox', 'OK');
    // The span runs from before the previous answer was sent until this one is through, so it is
    // at least as long as this box was open. Below 500 ms the click was certainly early.
    wasEarly = performance.now() - before < 500;
  }
  await box('Sure?');
  // Past the 500 ms, OK counts, and so the next box has to say 'true'.
  await sleep(600);
  await hub.ask('answerBox', 'OK');
  await box('true');
  await hub.ask('answerBox', 'OK');

  // A box closes with its document.
  for (const endPage of [
    async () => {
      // Only macOS lets its user reload a page that shows a box.
      await hub.ask('act', window, 'focus');
      await hub.ask('press', 'CmdOrCtrl+R');
    },
    async () => hub.signalSsh('SIGKILL'),
  ]) {
    // Asked anew in each round, because the first round ends with another document and maybe
    // another page.
    const { page: shown } = await hub.hostWindow(host);
    // The next document must get a sign-in of its own.
    await hub.evaluate(shown, 'sessionStorage.clear()');
    // The mark lives in the document's window object, so its absence shows that a new document has
    // been loaded. The alert waits for a timeout because it would otherwise keep this evaluation
    // from returning.
    await hub.evaluate(shown, "window.isOld = true, void setTimeout(() => alert('Stay'))");
    await box('Stay');
    await endPage();
    await hub.until('another document', () =>
      hub.evaluate(shown, '!window.isOld').catch(() => false),
    );
    // Nobody answered 'Stay', so the box can only have gone with its document.
    assert.deepEqual(await hub.ask('boxes'), []);
  }
  assert.doesNotMatch(hub.output, /renderer/, 'a page with an open box counts as hanging');
  const { page: next } = await hub.hostWindow(host);

  // In a window without the focus, the page can't interrupt the user.
  const [localWindow] = await hub.ask('windows');
  // The first window in the list is the local one. Focusing it takes the focus from the host's
  // window.
  await hub.ask('act', localWindow?.id ?? 0, 'focus');
  // `confirm` returns false at once instead of waiting for a box, and the link that was opened
  // just before it is dropped too.
  assert.equal(await hub.evaluate(next, "open('https://docs.example/'), confirm('Back?')"), false);
  assert.deepEqual(await hub.ask('opened'), []);

  // An alert while the page unloads must not keep the window from closing.
  await hub.evaluate(next, "void addEventListener('beforeunload', () => alert('Stay'))");
  await hub.ask('act', (await hub.windowOf(host)) ?? 0, 'close');
  await hub.until('the window to close', async () => !(await hub.windowOf(host)));
  await hub.quit();
});

test("frames of a host's page get message boxes, but no other functions", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const hub = await SshHub.start();
  await hub.connect(host);
  const { page } = await hub.hostWindow(host);
  // `typeof` gives 'undefined' for a missing name instead of throwing. One box thus shows both
  // that the frame can use `alert` and that it has no `sshRemote`.
  const src = 'data:text/html,<script>alert(typeof sshRemote)</script>';
  const frame = `Object.assign(document.createElement('iframe'), { src: '${src}' })`;
  await hub.evaluate(page, `void document.body.append(${frame})`);
  const box = await hub.until('its box', async () => (await hub.ask('boxes'))[0]);
  assert.equal(box.detail, 'undefined');
  await hub.ask('answerBox', 'OK');
  await hub.quit();
});

test("the link after a host's sign-in brings its window to the front", AS_ROOT, async () => {
  await using host = await SshHost.start({ ownNetwork: true });
  const hub = await SshHub.start();
  await hub.connect(host);
  const { page, window } = await hub.hostWindow(host);
  const port = await getFreeLoopbackPort();
  const command: ServerCommand = { do: 'signIn', port, state: 'state of the host' };
  const request = { method: 'POST', body: JSON.stringify(command) };
  await hub.evaluate(page, `void fetch('${COMMAND_PATH}', ${JSON.stringify(request)})`);
  const opened = await hub.until('the sign-in', async () => (await hub.ask('opened'))[0]);
  // The callback has to carry the state from the link that was opened. Redirects aren't followed,
  // as only the request itself matters here.
  const state = new URL(opened.target).searchParams.get('state');
  await fetch(`http://localhost:${port}/auth/callback?code=1&state=${state}`, {
    redirect: 'manual',
  });

  const [localWindow] = await hub.ask('windows');
  const focused = async () => (await hub.ask('windows')).find((each) => each.focused)?.id;
  const link = 'quorvane://oauth-success';
  // The host's window must not have the focus yet, or the check after the link would prove
  // nothing.
  await hub.ask('act', localWindow?.id ?? 0, 'focus');
  await hub.ask('openUrl', link);
  assert.equal(await focused(), window);
  // Each sign-in has one link. The next link belongs to a local window.
  await hub.ask('openUrl', link);
  assert.equal(await focused(), localWindow?.id);

  await hub.ask('press', 'CmdOrCtrl+Shift+N');
  const newest = await hub.until('a third window', async () => (await hub.ask('windows'))[2]);
  // With the first local window gone, the host's window is older than the only local one left.
  // Together with the focus it gets below, that makes it the wrong choice in two ways.
  await hub.ask('act', localWindow?.id ?? 0, 'close');
  await hub.until('its end', async () => (await hub.ask('windows')).length === 2);
  await hub.ask('act', window, 'focus');
  await hub.ask('openUrl', link);
  assert.equal(await focused(), newest.id, "the host's window is the oldest now");
  await hub.quit();
});

test('a command line connects to a host, or a box says why not', ON_LINUX, async () => {
  await using host = await SshHost.start();
  const ssh = host.path('ssh');
  writeFileSync(host.path('config'), host.clientConfig(), { mode: 0o600 });
  // A command line names only the host, so this wrapper adds the test's config file to every call
  // of ssh.
  writeFileSync(ssh, `#!/bin/sh\nexec ssh -F '${host.path('config')}' "$@"\n`, { mode: 0o755 });
  // The spaces around the name are trimmed: the recent host below is plain 'box'.
  const hub = await SshHub.start({ args: ['--ssh-host= box '], env: { VELMORA_SSH_BIN: ssh } });
  await hub.hostWindow(host);
  const local = await hub.page();
  // An empty list gives undefined here, which keeps `until` polling.
  const recent = await hub.until('the recent host', () =>
    hub.evaluate<object[]>(
      local,
      'sshRemote.listHosts().then(({ recent }) => recent[0] && recent)',
    ),
  );
  assert.deepEqual(recent, [{ host: 'box' }]);

  // A second start with the same user data ends with code 0 and hands its arguments to the running
  // application, which then shows the refusal on its own first window.
  assert.equal(await new SshHub({ userData: hub.userData, args: ['--ssh-host=a b'] }).ended(), 0);
  const box = await hub.until('the refusal', async () => (await hub.ask('boxes'))[0]);
  assert.deepEqual(
    [box.title, box.window],
    ['SSH connection failed', (await hub.ask('windows'))[0]?.id],
  );
  // The open windows have to be saved even while the box is still waiting for an answer.
  await hub.until('the saved window', () => existsSync(join(hub.userData, 'ssh_windows.json')));
  await hub.ask('answerBox', 'OK');
  await hub.quit();
});

test('invalid hosts and config files are refused with a reason', ON_LINUX, async () => {
  await using host = await SshHost.start();
  writeFileSync(host.path('config'), host.clientConfig(), { mode: 0o600 });
  const hub = await SshHub.start();
  const page = await hub.page();
  // Turns a rejection into its text and cuts everything up to the last colon and space. `connect`
  // resolves with a result for bad input, whereas `listHosts` and `forgetRecentHost` reject.
  const ask = (code: string) =>
    hub.evaluate(page, `sshRemote.${code}.catch(({ message }) => message.replace(/^.*: /, ''))`);
  const badHost = 'Enter an SSH host, for example "devbox" or "user@host".';
  const badFile = 'The SSH config file must be a path of at most 4 KiB.';
  const invalid = (message: string) => ({ ok: false, code: 'INVALID_DESTINATION', message });
  // The limit for the file counts bytes, not characters: 2049 times 'é' is 4098 bytes in UTF-8,
  // just over 4096.
  const cases: [code: string, answer: unknown][] = [
    ["connect('x'.repeat(1025))", invalid(badHost)],
    ['connect({ host: "box" })', invalid(badHost)],
    ["connect('box', { configFile: 'é'.repeat(2049) })", invalid(badFile)],
    ["connect('box', { configFile: 7 })", invalid(badFile)],
    ['listHosts({ configFile: {} })', badFile],
    ["forgetRecentHost({ host: '' })", 'Invalid SSH host entry'],
  ];
  for (const [code, answer] of cases) assert.deepEqual(await ask(code), answer, code);
  // ssh would read a host with a leading hyphen as an option, so it has to be refused before ssh
  // runs.
  assert.match(
    ((await ask("connect('-oProxyCommand=x')")) as { message: string }).message,
    /^That SSH host isn't valid\./,
  );

  // Not awaited until the end, since it settles only after a usable file has been picked.
  const chosen = ask('chooseConfigFile()');
  const choose = (name: string) =>
    hub.until('the picker', () => hub.ask('chooseFiles', [host.path(name)]));
  // A refused file leads to a box and then to a second picker, all within the same call.
  await choose('key.pub');
  const box = await hub.until('the reason', async () => (await hub.ask('boxes'))[0]);
  assert.equal(box.message, "key.pub isn't an SSH config file");
  assert.match(box.detail, /^It holds SSH public keys, .*\. Choose a file of ssh settings/);
  await hub.ask('answerBox', 'Choose Another File…');
  await choose('config');
  assert.deepEqual(await chosen, { configFile: host.path('config') });
  const listed = `listHosts({ configFile: '${host.path('config')}' })`;
  assert.deepEqual(((await ask(listed)) as { configHosts: string[] }).configHosts, ['box']);
  await hub.quit();
});
