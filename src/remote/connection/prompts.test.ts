/*
 * Runs connects whose ssh prompts are answered by a function of the test, and checks what was
 * asked and how the connect went. `answering` gives the client its `askpass` and keeps each prompt
 * in `asked`, which the tests read after the connect. They cover a wrong passphrase, a refused
 * host key, a cancel and a jump host.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { restoreEnvironment } from '../../../test/environment.ts';
import { ON_LINUX } from '../../../test/remoteHome.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { SshHost } from '../../../test/sshHost.ts';
import type { SshPrompt, SshPromptAnswer } from '../askpass/prompts.ts';

restoreEnvironment();

type Asked = Pick<SshPrompt, 'kind' | 'message' | 'retry'>;

/** Answers ssh's prompts, and records them. */
function answering(answer: (prompt: Asked) => SshPromptAnswer | Promise<SshPromptAnswer>) {
  const asked: Asked[] = [];
  let open = 0;
  const ask = async ({ kind, message, retry }: SshPrompt) => {
    // `open` drops back to 0 only once an answer is given, so a prompt that came meanwhile would
    // fail here.
    assert.equal(open++, 0, 'two questions at a time');
    asked.push({ kind, message, retry });
    const given = await answer({ kind, message, retry });
    open--;
    return given;
  };
  return { asked, askpass: { nodeBinary: process.execPath, ask } };
}

const yes: SshPromptAnswer = { kind: 'confirm', yes: true };
const secret = (text: string): SshPromptAnswer => ({ kind: 'secret', text });

test(
  'the user is asked for a passphrase until it is right, without a timeout',
  ON_LINUX,
  async (t) => {
    // Otherwise a busy machine could outlast the timeout for the host's first line.
    t.mock.timers.enable({ apis: ['setTimeout'] });
    await using host = await SshHost.start({ passphrase: 'open sesame' });
    const { asked, askpass } = answering(({ retry }) => {
      // With the limit of 8000 ms below, these 8500 ms would end the connect if the timeout
      // weren't paused while the prompt is open.
      if (!retry) t.mock.timers.tick(8500);
      return secret(retry ? 'open sesame' : 'open barley');
    });
    await using client = new SshClient(host, { askpass, overrides: { firstLineTimeoutMs: 8000 } });
    await client.connection.connect();
    const message = `Enter passphrase for key '${host.path('key')}': `;
    assert.deepEqual(
      asked,
      [false, true].map((retry) => ({ kind: 'secret', message, retry })),
    );
    // Each prompt shows the waiting text, and its answer brings back the text from before.
    const waiting = 'Waiting for your answer…';
    const connecting = 'Connecting to box…';
    assert.deepEqual(client.statuses.slice(0, 4), [connecting, waiting, connecting, waiting]);
    assert.equal(client.lines.join().includes('sesame'), false);
  },
);

test(
  'the user is asked about an unknown host key, and a no ends the connect',
  ON_LINUX,
  async () => {
    await using host = await SshHost.start();
    // Without an entry for the host, ssh has to ask whether its key is right.
    writeFileSync(host.path('known_hosts'), '');
    const { asked, askpass } = answering(() => ({ kind: 'confirm', yes: false }));
    await using client = new SshClient(host, { askpass });
    await assert.rejects(client.connection.connect(), {
      code: 'HOSTKEY_REJECTED',
      couldPrompt: true,
    });
    assert.equal(asked[0]?.kind, 'confirm');
    assert.match(asked[0]?.message ?? '', /^The authenticity of host 'box/);
  },
);

test('a cancelled prompt ends the connect', ON_LINUX, async () => {
  await using host = await SshHost.start({ passphrase: 'open sesame' });
  const { asked, askpass } = answering(() => ({ kind: 'cancel' }));
  await using client = new SshClient(host, { askpass });
  await assert.rejects(client.connection.connect(), {
    code: 'CANCELLED',
    message: 'Sign-in cancelled.',
    userCancelled: true,
  });
  // The cancel kills ssh, so it can't ask for the passphrase again.
  assert.equal(asked.length, 1);
  assert.deepEqual(await client.leftovers(), []);
});

test('a jump host and the host behind it prompt one after the other', ON_LINUX, async () => {
  await using gate = await SshHost.start({ alias: 'gate', passphrase: 'first' });
  await using host = await SshHost.start({ passphrase: 'second' });
  // Only this host's key becomes unknown. The gate's stays known, so the gate asks for nothing but
  // a passphrase.
  writeFileSync(host.path('known_hosts'), '');
  // A passphrase prompt names the key's path, whose folder tells which host the key is for.
  const { asked, askpass } = answering(({ kind, message }) =>
    kind === 'confirm' ? yes : secret(message.includes(gate.dir) ? 'first' : 'second'),
  );
  const config = [gate.clientConfig(), host.clientConfig('ProxyJump gate')];
  await using client = new SshClient(host, { askpass, config });
  await client.connection.connect();
  // ssh must be through the gate before it sees the host's key, and must accept that key before it
  // signs in there.
  assert.deepEqual(
    asked.map(({ kind, message }) => [kind, message.includes(gate.dir)]),
    [
      ['secret', true],
      ['confirm', false],
      ['secret', false],
    ],
  );
  // The check has to come after the clean-up, which `await using` would run only at the end of the
  // test.
  await client.connection.dispose();
  assert.deepEqual(await client.leftovers(), []);
});
