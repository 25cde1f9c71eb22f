/*
 * Checks the questions ssh asks during a login: whether to trust the host, and the passphrase of
 * the key. Each `connect` is left pending while the helpers find the prompt's window, answer it
 * and wait for it to close, and only then is its result awaited. Awaiting it earlier would block
 * the test, because the login can't go on without the answer.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ON_LINUX } from './remoteHome.ts';
import { SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

const prompt = (hub: SshHub) =>
  hub.until('the prompt', async () =>
    (await hub.ask('windows')).find(({ title, focused }) => title === 'SSH: box' && focused),
  );

/**
 * Types the passphrase into the open prompt. The field starts as read-only, so the keys are sent
 * only once it accepts input and its page has painted.
 */
async function answerPrompt(hub: SshHub): Promise<void> {
  const { id } = await prompt(hub);
  const isArmed = 'document.getElementById("answer")?.readOnly === false';
  const page = await hub.until('an armed prompt', async () => {
    for (const page of await hub.ask('pages')) {
      // Pages without such a field give false, and so do pages that vanish during the check.
      if (await hub.evaluate(page.id, isArmed).catch(() => false)) return page.id;
    }
    return undefined;
  });
  await hub.painted(page);
  await hub.ask('type', 'open sesame');
  await hub.ask('press', 'Enter');
  // Waits for this very window by its id, so that a following call can't take the old prompt for
  // the next one.
  await hub.until(
    'its end',
    async () => !(await hub.ask('windows')).some((each) => each.id === id),
  );
}

test("ssh's prompts show on the window that connects", ON_LINUX, async () => {
  await using host = await SshHost.start({ passphrase: 'open sesame' });
  // With no known hosts, ssh has to ask whether to trust this one.
  writeFileSync(host.path('known_hosts'), '');
  const hub = await SshHub.start();
  const question = async () => {
    const box = await hub.until('the question', async () => (await hub.ask('boxes'))[0]);
    // Answers in the first 500 ms don't count.
    await sleep(600);
    return box;
  };

  const refused = hub.connect(host);
  assert.equal((await question()).message, 'Trust box?');
  await hub.ask('answerBox', 'No');
  assert.equal((await refused).result.code, 'HOSTKEY_REJECTED');

  // The refusal was not remembered, so the same question comes again.
  const connected = hub.connect(host);
  await question();
  await hub.ask('answerBox', 'Yes');
  await answerPrompt(hub);
  const { result, said } = await connected;
  assert.deepEqual([result, said.includes('Waiting for your answer…')], [{ ok: true }, true]);
  await hub.hostWindow(host);
  // The passphrase must not show up in the application's output.
  assert.doesNotMatch(hub.output, /sesame/);

  const loseConnection = async () => {
    hub.signalSsh('SIGKILL');
    const page = await hub.ownPage('SSH authentication failed');
    return { page, window: (await hub.windowOf(host)) ?? 0 };
  };
  // The host's old window may close while the user connects from the host picker.
  const { window: old } = await loseConnection();
  // The login is left waiting at its prompt while the host's old window closes, which must not
  // cancel it.
  const again = hub.connect(host);
  await prompt(hub);
  await hub.ask('act', old, 'close');
  await answerPrompt(hub);
  assert.deepEqual((await again).result, { ok: true });
  await hub.hostWindow(host);

  // The application quits while a prompt is open.
  const { page, window } = await loseConnection();
  await hub.press(window, page, 'Reconnect');
  await prompt(hub);
  await hub.quit();
});

test('ssh asks again for a passphrase that came too late', ON_LINUX, async () => {
  await using host = await SshHost.start({ passphrase: 'open sesame' });
  const hub = await SshHub.start();
  const connected = hub.connect(host);
  await prompt(hub);
  // As the server itself does with a login that takes more than two minutes.
  host.disconnect();
  // The prompt stays open although its login has ended. The first answer below is therefore spent
  // on the dead login, and the second one goes to the new login.
  await hub.until('the end of the login', () => host.connections === 0);
  await answerPrompt(hub);
  await answerPrompt(hub);
  assert.deepEqual((await connected).result, { ok: true });
  await hub.quit();
});
